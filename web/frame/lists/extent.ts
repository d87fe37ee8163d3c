/** How much of a list has been loaded, and how much of it its user asks for. */
import type { Figures } from '../../../src/db/longList.ts'
import { getPreference, getQuery, isSearching } from '../../engines/index.ts'
import { type Answer, accepted } from '../../kit/index.ts'
import { moduleConfigs } from './definition.ts'
import { extendList, type LoadedRows, loadTotals, type Tell } from './loading.ts'
import { wasLeftScrolled } from './places.ts'
import { moduleData } from './rows.ts'

interface Extent {
  path: string
  isWhole: boolean
  loaded: number
  /** How many rows there are and what they come to, where not all have been loaded. */
  figures?: Figures
}

const extents = new Map<string, Extent>()

/** Notes the rows that a list shows from now on. */
export function keepRows(list: string, path: string, { rows, isWhole }: LoadedRows): void {
  // After a change the rows are dropped, and what there was of them may be as wrong.
  const figures = moduleData[list] && extents.get(list)?.figures
  moduleData[list] = rows
  extents.set(list, { path, isWhole, loaded: rows.length, figures })
}

export const isWhole = (list: string): boolean => extents.get(list)?.isWhole ?? true

/** How many rows a list has, as far as that is known. */
export const countOf = (list: string): number | undefined =>
  isWhole(list) ? moduleData[list]?.length : figuresOf(list).count

/** What the server has told of all rows. */
export const figuresOf = (list: string): Figures => extents.get(list)?.figures ?? {}

/** Asks how many rows there are in all, and what they come to. False where nothing has come of it. */
export async function countRows(list: string): Promise<boolean> {
  const { path = '' } = extents.get(list) ?? {}
  const answer = await loadTotals(path)
  const extent = extents.get(list)
  if (!answer.ok || extent?.path !== path) return false
  extent.figures = answer.data
  return true
}

/** More than anybody sees at once. */
const FIRST_ROWS = 500

/**
 * A search speaks of all rows, and so does any order but the usual one, which begins with the latest. Who has scrolled
 * keeps what is there, and so does who sees all of the few rows that there are.
 */
export function rowsWanted(list: string): number {
  const { loaded = 1 } = extents.get(list) ?? {}
  const place = document.getElementById(`table-container-${list}`)
  // Until there is a table, its first rows are what matters, unless its user has left it further down.
  if (!place) return wasLeftScrolled(list) ? loaded : 1
  const { sortDefaultField = '', sortDefaultDir = 'asc' } = moduleConfigs[list] ?? {}
  const { field, dir } = getPreference(list, sortDefaultField, sortDefaultDir)
  if (isSearching(getQuery(list)) || field !== sortDefaultField || dir !== sortDefaultDir) return Infinity
  return place.scrollTop > 0 ? loaded : Math.min(loaded, FIRST_ROWS)
}

export const lacksRows = (list: string, wanted = rowsWanted(list)): boolean =>
  !isWhole(list) && (moduleData[list]?.length ?? 0) < wanted

/** Loads older rows until there are as many as are wanted. */
export async function addRows(list: string, wanted: number, tell?: Tell): Promise<Answer<unknown>> {
  const extent = extents.get(list)
  if (!extent || !lacksRows(list, wanted)) return accepted(null)
  const answer = await extendList(extent.path, wanted, tell)
  // Rows that were dropped meanwhile are outdated, and are loaded anew.
  if (answer.ok && moduleData[list]) keepRows(list, extent.path, answer.data)
  return answer
}
