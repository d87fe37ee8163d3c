/** The tool buttons of lists and reports. Narrow windows show only their symbols. */
import { type Html, html, type IconName, icon } from '../kit/index.ts'

export interface ToolButton {
  text: string
  tooltip: string
  icon: IconName
  /** A CSS class for finding the buttons of one kind. */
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

/** `attribute` defines the click, as `act` and `callOnClick` return it. */
export function toolButton({ text, tooltip, icon: iconName, mark }: ToolButton, attribute: Html): Html {
  return html`<button type="button" class="btn btn-quiet list-tool ${mark}" title="${tooltip}" aria-label="${text}"
    ${attribute}>${icon(iconName)}<span>${text}</span></button>`
}
