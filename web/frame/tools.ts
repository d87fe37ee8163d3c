/** The tools of lists and reports. On narrow windows their signs say what they do, else their texts. */
import { type Html, html, type IconName, icon } from '../kit/index.ts'

export interface ToolButton {
  text: string
  tooltip: string
  icon: IconName
  /** By which a refresh finds its buttons. */
  mark?: string
}

export const EXPORT_TOOL: ToolButton = {
  text: 'تصدير إكسل',
  tooltip: 'تصدير ملف إكسل رسمي (.xlsx)',
  icon: 'export',
}
export const PRINT_TOOL: ToolButton = { text: 'طباعة', tooltip: 'طباعة رسمية', icon: 'print' }
export const REFRESH_TOOL: ToolButton = {
  text: 'تحديث',
  tooltip: 'تحديث البيانات',
  icon: 'refresh',
  mark: 'global-refresh-btn',
}

/** `attribute` says what a click does, as `act` and `callOnClick` give it. */
export function toolButton({ text, tooltip, icon: sign, mark }: ToolButton, attribute: Html): Html {
  return html`<button type="button" class="btn btn-quiet list-tool ${mark}" title="${tooltip}" aria-label="${text}"
    ${attribute}>${icon(sign)}<span>${text}</span></button>`
}
