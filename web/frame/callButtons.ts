/** Buttons that open what the scripts of the page have brought. */
import { callOnClick, type Data, type Html, hasMember, html, type IconName, icon } from '../kit/index.ts'

/** A button that calls a member of `erpModules`, as a rule to open a dialog. */
export interface CallButton {
  text: string
  call: string
  args?: Data[]
  icon?: IconName
  tooltip?: string
  /** Whether it is what most users come for. */
  isMain?: true
}

/** Nothing where no script has brought what it calls. */
export function callButton({
  text,
  call,
  args = [],
  icon: sign = 'plus',
  tooltip,
  isMain,
}: CallButton): Html {
  if (!hasMember(call)) return html``
  return html`<button type="button" class="btn ${isMain && 'btn-primary'}" ${tooltip && html`title="${tooltip}"`}
    ${callOnClick(call, ...args)}>${icon(sign)}${text}</button>`
}

/** Invites to the first record, where a tab has none yet. */
export const invitation = (title: string, text: string, first: CallButton, ...others: CallButton[]) => ({
  title,
  text,
  actions: html`${callButton({ ...first, isMain: true })}${others.map(callButton)}`,
})
