import { Refusal } from '../../http/refusal.ts'
import type { MoveType } from '../writer.ts'

/** What sets the documents of one kind apart. */
export interface Kind {
  /** Stands in their numbers. */
  prefix: string
  /** What posting does with the goods. An adjustment is added to what there is. */
  move: MoveType
  /** Its adjustment says what there is instead, which `SETS_STOCK` tells the database. */
  isCount?: true
  /** The warehouses that must be named. Counts and adjustments are content with either. */
  needs: readonly ('source' | 'destination')[]
}

const KINDS = {
  RECEIPT: { prefix: 'RCP', move: 'IN', needs: ['destination'] },
  ISSUE: { prefix: 'ISS', move: 'OUT', needs: ['source'] },
  TRANSFER: { prefix: 'TRF', move: 'TRANSFER', needs: ['source', 'destination'] },
  ADJUSTMENT: { prefix: 'ADJ', move: 'ADJUSTMENT', needs: [] },
  COUNT: { prefix: 'CNT', move: 'ADJUSTMENT', needs: [], isCount: true },
  PROD_ISSUE: { prefix: 'PIS', move: 'OUT', needs: ['source'] },
  FG_RECEIPT: { prefix: 'PGR', move: 'IN', needs: ['destination'] },
  PROD_RETURN: { prefix: 'PRT', move: 'IN', needs: [] },
} satisfies Record<string, Kind>

export type DocumentType = keyof typeof KINDS

/** The kind of document that takes back what a move has done. */
export const REVERSED_BY: Readonly<Record<MoveType, DocumentType>> = {
  IN: 'ISSUE',
  OUT: 'RECEIPT',
  TRANSFER: 'TRANSFER',
  ADJUSTMENT: 'ADJUSTMENT',
}

export function kindOf(type: string): Kind {
  if (Object.hasOwn(KINDS, type)) return KINDS[type as DocumentType]
  throw new Refusal(`نوع السند غير صالح (${type}). الأنواع المقبولة: ${Object.keys(KINDS).join(', ')}`)
}

type Adjusting = {
  [Type in DocumentType]: (typeof KINDS)[Type]['move'] extends 'ADJUSTMENT' ? Type : never
}[DocumentType]

export const isAdjusting = (type: DocumentType): type is Adjusting => kindOf(type).move === 'ADJUSTMENT'

/** Whether goods leave the source, where they must then be. */
export const takesFromSource = (type: DocumentType): boolean => kindOf(type).needs.includes('source')
