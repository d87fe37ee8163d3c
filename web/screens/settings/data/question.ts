import { accepted, confirmDialog, type Html, type IconName } from '../../../kit/index.ts'

export interface ActQuestion {
  title: string
  sign?: IconName
  /** What is about to happen, and to what. */
  text: string
  more?: Html
  /** The button that does it. */
  label: string
}

/** Asks whether something is meant that takes long or cannot be taken back. */
export async function isMeant({ label, ...question }: ActQuestion): Promise<boolean> {
  const answer = await confirmDialog({
    ...question,
    size: 'modal-md',
    submit: { label, busy: label, danger: true },
    onSubmit: () => accepted(true),
  })
  return answer !== null
}
