/** Tracks how many rows of each list are loaded, and how many it needs. */
import type { Figures } from '../../../src/db/longList.ts'
import { getPreference, getQuery, isSearching } from '../../engines/index.ts'
import { type Answer, accepted } from '../../kit/index.ts'
import { moduleConfigs } from './definition.ts'
import { extendList, type LoadedRows, loadTotals, type ReportProgress } from './loading.ts'
import { moduleData } from './rows.ts'
import { wasLeftScrolled } from './scrollPositions.ts'

interface Extent {
  path: string
  isWhole: boolean
  loaded: number
  /** The total count and sums, if not all rows are loaded. */
  figures?: Figures
}

const extents = new Map<string, Extent>()

/** Stores the rows of a list. */
export function storeRows(list: string, path: string, { rows, isWhole }: LoadedRows): void {
  // The rows are dropped after a change, which may also have changed count and sums.
  const figures = moduleData[list] && extents.get(list)?.figures
  moduleData[list] = rows
  extents.set(list, { path, isWhole, loaded: rows.length, figures })
}

export const isWhole = (list: string): boolean => extents.get(list)?.isWhole ?? true

/** The total number of rows, if known. */
export const countOf = (list: string): number | undefined =>
  isWhole(list) ? moduleData[list]?.length : figuresOf(list).count

/** The count and sums over all rows, as the server sent them last. */
export const figuresOf = (list: string): Figures => extents.get(list)?.figures ?? {}

/**
 * Requests the count and sums over all rows. Returns false if that failed or the list has changed meanwhile.
 */
export async function loadFigures(list: string): Promise<boolean> {
  const { path = '' } = extents.get(list) ?? {}
  const answer = await loadTotals(path)
  const extent = extents.get(list)
  if (!answer.ok || extent?.path !== path) return false
  extent.figures = answer.data
  return true
}

/** More rows than fit on a screen. */
const FIRST_ROWS = 500

/**
 * The number of rows that a list needs. Searching needs all rows, and so does any order other than the
 * default, which shows the latest first. Otherwise a scrolled list keeps its rows, and others need at most
 * `FIRST_ROWS`.
 */
export function neededRowCount(list: string): number {
  const { loaded = 1 } = extents.get(list) ?? {}
  const place = document.getElementById(`table-container-${list}`)
  // Before the first drawing one part is enough, unless the user had scrolled further down.
  if (!place) return wasLeftScrolled(list) ? loaded : 1
  const { sortDefaultField = '', sortDefaultDir = 'asc' } = moduleConfigs[list] ?? {}
  const { field, dir } = getPreference(list, sortDefaultField, sortDefaultDir)
  if (isSearching(getQuery(list)) || field !== sortDefaultField || dir !== sortDefaultDir) return Infinity
  return place.scrollTop > 0 ? loaded : Math.min(loaded, FIRST_ROWS)
}

export const lacksRows = (list: string, wanted = neededRowCount(list)): boolean =>
  !isWhole(list) && (moduleData[list]?.length ?? 0) < wanted

/** Loads older rows until there are `wanted` rows. */
export async function loadOlderRows(
  list: string,
  wanted: number,
  onProgress?: ReportProgress,
): Promise<Answer<unknown>> {
  const extent = extents.get(list)
  if (!extent || !lacksRows(list, wanted)) return accepted(null)
  const answer = await extendList(extent.path, wanted, onProgress)
  // If the rows were dropped meanwhile, they are outdated and will be reloaded.
  if (answer.ok && moduleData[list]) storeRows(list, extent.path, answer.data)
  return answer
}
