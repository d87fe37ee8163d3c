import { ISSUE_PURPOSES, RECEIPT_PURPOSES } from '../../../core/choices.ts'
import { Refusal } from '../../http/refusal.ts'
import type { CostRule } from '../../ledger/documentKinds.ts'
import type { MoveType } from '../writer.ts'

/** How the types of warehouse documents differ. */
export interface Kind {
  /** The prefix of their numbers. */
  prefix: string
  /** The type of stock move that posting writes. The quantity of an adjustment is a difference. */
  move: MoveType
  /** What its goods cost. */
  cost: CostRule
  /** The quantity is what was found, not a difference. */
  isCount?: true
  /** The warehouses that must be given. For counts and adjustments, either one will do. */
  needs: readonly ('source' | 'destination')[]
  /** The purposes from which the user can choose, with their names. */
  purposes?: Readonly<Partial<Record<Purpose, string>>>
}

/** What a document is for. It decides which account stands against the stock. */
export type Purpose = keyof typeof RECEIPT_PURPOSES | keyof typeof ISSUE_PURPOSES

const KINDS = {
  RECEIPT: { prefix: 'RCP', move: 'IN', cost: 'own', needs: ['destination'], purposes: RECEIPT_PURPOSES },
  ISSUE: { prefix: 'ISS', move: 'OUT', cost: 'withoutSale', needs: ['source'], purposes: ISSUE_PURPOSES },
  TRANSFER: { prefix: 'TRF', move: 'TRANSFER', cost: 'withoutSale', needs: ['source', 'destination'] },
  ADJUSTMENT: { prefix: 'ADJ', move: 'ADJUSTMENT', cost: 'withoutSale', needs: [] },
  COUNT: { prefix: 'CNT', move: 'ADJUSTMENT', cost: 'withoutSale', needs: [], isCount: true },
  PROD_ISSUE: { prefix: 'PIS', move: 'OUT', cost: 'withoutSale', needs: ['source'] },
  FG_RECEIPT: { prefix: 'PGR', move: 'IN', cost: 'own', needs: ['destination'] },
  PROD_RETURN: { prefix: 'PRT', move: 'IN', cost: 'withoutSale', needs: [] },
} satisfies Record<string, Kind>

export type DocumentType = keyof typeof KINDS

export const DOCUMENT_TYPES = Object.keys(KINDS) as readonly DocumentType[]

/** SQL for the cost rule of a warehouse document. */
export const COST_RULE = `CASE doc_type ${Object.entries(KINDS)
  .map(([type, { cost }]) => `WHEN '${type}' THEN '${cost}'`)
  .join(' ')} END`

/** The type of document that reverses a type of move. */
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

/** Whether goods leave the source warehouse, so that they have to be available there. */
export const takesFromSource = (type: DocumentType): boolean => kindOf(type).needs.includes('source')
