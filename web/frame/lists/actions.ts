import { callOnClick, type Data, type Html, hasMember, html, type IconName, icon } from '../../kit/index.ts'

/** What can be done with a row. */
export interface RowAction {
  text: string
  /** The member of `erpModules` that does it. */
  call: string
  args: Data[]
  /** Stands for the text, which then is the tooltip. */
  icon?: IconName
  /** Says more than the text does. */
  tooltip?: string
  /** The next step of a record has a border, and what cannot be taken back is red. */
  tone?: 'primary' | 'danger'
}

/** Nothing where no script has brought what it calls. */
export function actionButton({ text, call, args, icon: sign, tooltip = text, tone }: RowAction): Html {
  if (!hasMember(call)) return html``
  const look = { primary: '', danger: 'btn-quiet text-danger', none: 'btn-quiet' }[tone ?? 'none']
  return html`<button type="button" class="btn btn-sm ${look}" title="${tooltip}"
    ${sign && html`aria-label="${text}"`} ${callOnClick(call, ...args)}>${sign ? icon(sign) : text}</button>`
}

/** A button above a list that calls a member of `erpModules`, as a rule to add a record. */
export function headerButton(text: string, call: string, tooltip?: string): Html {
  if (!hasMember(call)) return html``
  return html`<button type="button" class="btn btn-primary" ${tooltip && html`title="${tooltip}"`} ${callOnClick(call)}>${icon('plus')}${text}</button>`
}
