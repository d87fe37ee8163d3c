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

/** A list as the user sees it: filtered and sorted. */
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

/** An empty list counts as loaded. */
export const isLoaded = (moduleKey: string): boolean => moduleData[moduleKey] !== undefined

/** How long the page may work before it handles user input again. */
const SLICE_MS = 20

/**
 * Fills the caches of the search when the user enters the search field. With 30,000 rows, the first letter
 * would otherwise take most of a second.
 */
export async function fillSearchCache(moduleKey: string): Promise<void> {
  const { prepareRow = (row: object) => row, searchConfig } = moduleConfigs[moduleKey] ?? {}
  const rows = moduleData[moduleKey] ?? []
  let end = performance.now() + SLICE_MS
  for (const row of rows) {
    searchConfig?.searchedText?.(prepareRow(row), getQuery(moduleKey).mode)
    if (performance.now() < end) continue
    await new Promise((next) => setTimeout(next))
    // Other rows have been loaded meanwhile.
    if (moduleData[moduleKey] !== rows) return
    end = performance.now() + SLICE_MS
  }
}
