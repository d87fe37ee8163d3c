import { accepted, confirmDialog, type Html, type IconName } from '../../../kit/index.ts'

export interface ActionQuestion {
  title: string
  icon?: IconName
  text: string
  more?: Html
  label: string
}

/** Asks for confirmation of work that takes long or cannot be undone. */
export async function confirmAction({ label, ...question }: ActionQuestion): Promise<boolean> {
  const answer = await confirmDialog({
    ...question,
    size: 'modal-md',
    submit: { label, busy: label, danger: true },
    onSubmit: () => accepted(true),
  })
  return answer !== null
}
