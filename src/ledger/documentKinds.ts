/**
 * Kinds of documents behind journal entries and stock moves. Each subject registers its own when its module
 * is loaded; code that reads entries or moves looks them up here.
 */

/** Lists of the journal. "automated" holds entries of documents that have no list of their own. */
export type EntryList =
  | 'manual'
  | 'openings'
  | 'adjustments'
  | 'salesInvoices'
  | 'purchaseInvoices'
  | 'receipts'
  | 'payments'
  | 'vouchers'
  | 'warehouseDocuments'
  | 'productOpenings'
  | 'automated'

/**
 * What the goods of a stock move cost. `src/stock/costByMoves.ts` computes a product's average cost by these rules.
 *
 * - `average`: the average of their day, as in a sale.
 * - `withoutSale`: the same, for goods that leave without a sale. Later changes of it are not in the product's profit.
 * - `own`: a cost of their own, such as a purchase price. Goods that arrive change the average.
 * - `correction`: the same as `average`. All moves of the document on one day count as a single one.
 * - `reversal`: the move reverses the others of its document. All of them count as never written.
 * - `production`: material leaves at the average of its day, finished goods arrive at a cost of their own.
 * - `materialBack`: material returns from production at the cost of its issue.
 * - `productBack`: finished goods leave at the cost of their receipt and change the average. SQL finds these moves by
 *   `MAY_CHANGE_COST` (`src/db/stockDays.ts`), so a new type has to be added there too.
 */
export type CostRule =
  | 'average'
  | 'withoutSale'
  | 'own'
  | 'correction'
  | 'reversal'
  | 'production'
  | 'materialBack'
  | 'productBack'

export interface DocumentKind {
  /** The name in messages, for example "فاتورة المبيعات رقم 7". */
  name: string
  /** The documents' table. Missing for manual entries, which exist only in the journal. */
  table?: string
  number?: string
  /** Values of `reference_type` in journal entries, including those of older files. */
  entries?: readonly string[]
  list?: EntryList
  /** SQL condition on an entry `je` that only repeats the balances of the previous year. */
  opensYear?: string
  isManualEntry?: boolean
  /** Whether the journal updates the balance of customers and suppliers. Other documents do that themselves. */
  updatesPartyBalances?: boolean
  /** How to correct these entries if their document cannot be cancelled on a screen. */
  undoneBy?: 'JOURNAL' | 'ADJUSTMENT'
  /** Values of `reference_type` in stock moves, and what the goods of each cost. */
  moves?: Readonly<Record<string, CostRule>>
  /** SQL for the rule of a single `document`, if not all of this kind follow that in `moves`. */
  costRule?: string
  /** SQL for the id of the document whose goods a `document` of this kind reverses or returns. */
  undoes?: string
  /** Whether the ledger leaves out the goods of this kind. */
  isUnbooked?(companyId: string): boolean
  /** The reference types of incoming goods, and the SQL condition on the document for them to count. */
  bringsGoods?: { as: readonly string[]; when: string }
  /** Describes the document behind a stock move, and how a page opens it. */
  source?(move: SourcedMove): SourceDocument | undefined
}

export interface SourcedMove {
  id: string
  company_id: string
  type: string
  move_number: string | null
  reference_type: string | null
  reference_id: string | null
  created_at: string
}

/** The document behind a stock move, as shown to users. Some kinds add further members. */
export interface SourceDocument {
  type: string
  type_label: string
  id: string
  document_number: string | null
  document_date: string
  status: string
  status_label: string
  /** Whether a page can open the document, and with which action. */
  can_view: boolean
  view_action?: string
  [fact: string]: unknown
}

const KINDS: DocumentKind[] = []
/** By type of move, because the replay of a year looks up each of its moves. */
const COST_RULES = new Map<string | null, CostRule>()

export function registerDocumentKinds(...kinds: readonly DocumentKind[]): void {
  KINDS.push(...kinds)
  for (const { moves = {} } of kinds)
    for (const [type, rule] of Object.entries(moves)) COST_RULES.set(type, rule)
}

export const documentKinds = (): readonly DocumentKind[] => KINDS

export const kindOfEntry = (type: string): DocumentKind | undefined =>
  KINDS.find(({ entries }) => entries?.includes(type))

export const kindOfMove = (type: string | null): DocumentKind | undefined =>
  KINDS.find(({ moves }) => type && moves?.[type])

/** Whether the company does not book stock moves of this type. */
export const isUnbookedKind = (companyId: string, type: string): boolean =>
  kindOfMove(type)?.isUnbooked?.(companyId) ?? false

export const costRuleOf = (type: string | null): CostRule => COST_RULES.get(type) ?? 'average'

/** SQL condition for a column with the type of a move. */
export const hasCostRule = (column: string, rule: CostRule): string => {
  const types = [...COST_RULES.keys()].filter((type) => costRuleOf(type) === rule)
  return `IFNULL(${column} IN ('${types.join("', '")}'), FALSE)`
}

export const entryTypesOf = (list: EntryList): string[] =>
  KINDS.filter((kind) => kind.list === list).flatMap(({ entries = [] }) => entries)
