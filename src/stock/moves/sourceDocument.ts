import { documentKinds, kindOfMove, type SourceDocument } from '../../ledger/documentKinds.ts'
import '../documentKinds.ts'
import type { MoveRow } from './history.ts'

/** The document behind a move, or null. Returns and transfers have none that pages can open. */
export function sourceDocument(move: MoveRow): SourceDocument | null {
  const named = kindOfMove(move.reference_type)
  if (named?.source) return named.source(move) ?? null
  // Without a known reference type, the document can still be found by its id.
  for (const { table, source } of documentKinds()) {
    const document = table && source?.(move)
    if (document) return document
  }
  return null
}
