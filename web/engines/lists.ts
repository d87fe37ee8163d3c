/** What sorting and searching need of the lists that they serve. The lists themselves stand above, in the frame. */
import { erpModules } from '../kit/act.ts'
import type { FieldType, SortDirection } from './order.ts'
import type { SearchFields } from './search.ts'
import type { SortField } from './sort.ts'

export interface ListSettings {
  sortDefaultField?: string
  sortDefaultDir?: SortDirection
  sortTypes?: Record<string, FieldType>
  sortFields?: readonly SortField[]
  searchConfig?: SearchFields
  searchPlaceholder?: string
}

interface Lists {
  _moduleConfigs?: Record<string, ListSettings>
  updateModuleTable?(moduleKey: string): void
}

export function settingsOf(moduleKey: string): ListSettings {
  return (erpModules as Lists)._moduleConfigs?.[moduleKey] ?? {}
}

/** Draws the rows of a list again, and leaves its toolbar alone: whoever types there keeps the caret. */
export function redrawTable(moduleKey: string): void {
  ;(erpModules as Lists).updateModuleTable?.(moduleKey)
}
