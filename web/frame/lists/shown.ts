import {
  filterList,
  getPreference,
  getQuery,
  type SearchQuery,
  type SortPreference,
  sortList,
} from '../../engines/index.ts'
import { type ModuleConfig, moduleConfigs } from './definition.ts'
import { moduleData } from './rows.ts'

/** A list as the user sees it: searched and sorted. */
export interface ShownList {
  config: ModuleConfig
  search: SearchQuery
  sort: SortPreference
  loaded: readonly object[]
  rows: readonly object[]
}

export function readList(moduleKey: string): ShownList | undefined {
  const config = moduleConfigs[moduleKey]
  if (!config) return undefined
  const { prepareRow, searchConfig, sortDefaultField = '', sortDefaultDir, sortTypes, sortedValue } = config
  const stored = moduleData[moduleKey] ?? []
  const loaded = prepareRow ? stored.map(prepareRow) : stored
  const search = getQuery(moduleKey)
  const sort = getPreference(moduleKey, sortDefaultField, sortDefaultDir)
  const found = filterList(loaded, search, searchConfig)
  const rows = sortList(found, sort.field, sort.dir, sortTypes, sortedValue)
  return { config, search, sort, loaded, rows }
}

/** A list without rows has been loaded, too. */
export const isLoaded = (moduleKey: string): boolean => moduleData[moduleKey] !== undefined
