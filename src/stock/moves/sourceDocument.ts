import { documentKinds, kindOfMove, type SourceDocument } from '../../ledger/documentKinds.ts'
import '../documentKinds.ts'
import type { StoredMove } from './history.ts'

/** The document that has caused a move. Returns and transfers have none that could be opened. */
export function sourceDocument(move: StoredMove): SourceDocument | null {
  const named = kindOfMove(move.reference_type)
  if (named?.source) return named.source(move) ?? null
  // A move may name its document by the id alone.
  for (const { table, source } of documentKinds()) {
    const document = table && source?.(move)
    if (document) return document
  }
  return null
}
