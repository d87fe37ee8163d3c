/**
 * The interface through which sorting and searching reach the lists, which are defined above them in
 * `web/frame`.
 */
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

/** Redraws the rows of a list but not its toolbar, to keep the cursor in the search field. */
export function redrawTable(moduleKey: string): void {
  ;(erpModules as Lists).updateModuleTable?.(moduleKey)
}
