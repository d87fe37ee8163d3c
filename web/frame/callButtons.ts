import { type Call, callOnClick, type Html, hasMember, html, type IconName, icon } from '../kit/index.ts'

/** A button that calls a member of `erpModules`, usually to open a dialog. */
export type CallButton = Call & {
  text: string
  icon?: IconName
  tooltip?: string
  /** The action that most users need, drawn as the primary button. */
  isMain?: true
}

/** Draws nothing if the member is missing or the user may not call it. */
export function callButton({
  text,
  call,
  args = [],
  icon: iconName = 'plus',
  tooltip,
  isMain,
}: CallButton): Html {
  if (!hasMember(call)) return html``
  return html`<button type="button" class="btn ${isMain && 'btn-primary'}" ${tooltip && html`title="${tooltip}"`}
    ${callOnClick(call, ...args)}>${icon(iconName)}${text}</button>`
}

/** The message of an empty tab, with buttons to add the first record. */
export const firstRecordMessage = (
  title: string,
  text: string,
  first: CallButton,
  ...others: CallButton[]
) => ({
  title,
  text,
  actions: html`${callButton({ ...first, isMain: true })}${others.map(callButton)}`,
})
