import type { ListChanges, Piece } from '../../../src/http/listChanges.ts'
import { type Answer, callApi } from '../../kit/index.ts'

type Rows = readonly object[]

/** The lists as the server has sent them, by their paths. */
const held = new Map<string, { version: string; rows: Rows }>()

/** Loads a list; where it has been loaded before, only what has changed since then is on its way. */
export async function loadList(path: string): Promise<Answer<Rows>> {
  const known = held.get(path)
  const answer = await callApi<ListChanges | Rows>('GET', `tenant/${path}`, undefined, undefined, {
    'X-List-Version': known?.version ?? 'none',
  })
  if (!answer.ok) return answer
  if (!('pieces' in answer.data)) return { ...answer, data: answer.data }
  const { version, pieces } = answer.data
  const rows = pieces.flatMap((piece) => rowsOf(piece, known?.rows))
  held.set(path, { version, rows })
  return { ...answer, data: rows }
}

const rowsOf = (piece: Piece<object>, known: Rows = []): Rows | object =>
  Array.isArray(piece) ? known.slice(...(piece as [number, number])) : piece
