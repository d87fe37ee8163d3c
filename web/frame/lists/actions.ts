import {
  type Call,
  callOnClick,
  type Html,
  hasMember,
  html,
  type IconName,
  icon,
  type MemberFor,
} from '../../kit/index.ts'

export type RowAction = Call & {
  text: string
  /** Shown in place of the text, which becomes the tooltip. */
  icon?: IconName
  tooltip?: string
  /** 'primary' for the next step of a record, 'danger' for actions that cannot be undone. */
  tone?: 'primary' | 'danger'
}

/** Draws nothing if the member is missing or the user may not call it. */
export function actionButton({
  text,
  call,
  args = [],
  icon: iconName,
  tooltip = text,
  tone,
}: RowAction): Html {
  if (!hasMember(call)) return html``
  const look = { primary: '', danger: 'btn-quiet text-danger', none: 'btn-quiet' }[tone ?? 'none']
  return html`<button type="button" class="btn btn-sm ${look}" title="${tooltip}"
    ${iconName && html`aria-label="${text}"`} ${callOnClick(call, ...args)}>${iconName ? icon(iconName) : text}</button>`
}

/** A button above a list that calls a member of `erpModules`, usually to add a record. */
export function headerButton(text: string, call: MemberFor<[]>, tooltip?: string): Html {
  if (!hasMember(call)) return html``
  return html`<button type="button" class="btn btn-primary" ${tooltip && html`title="${tooltip}"`} ${callOnClick(call)}>${icon('plus')}${text}</button>`
}
