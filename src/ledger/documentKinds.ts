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
  isByHand?: boolean
  /** Whether the journal updates the balance of customers and suppliers. Other documents do that themselves. */
  movesParties?: boolean
  /** How to correct these entries if their document cannot be cancelled on a screen. */
  undoneBy?: 'JOURNAL' | 'ADJUSTMENT'
  /** Values of `reference_type` in stock moves. */
  moves?: readonly string[]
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

export function registerDocumentKinds(...kinds: readonly DocumentKind[]): void {
  KINDS.push(...kinds)
}

export const documentKinds = (): readonly DocumentKind[] => KINDS

export const kindOfEntry = (type: string): DocumentKind | undefined =>
  KINDS.find(({ entries }) => entries?.includes(type))

export const kindOfMove = (type: string | null): DocumentKind | undefined =>
  KINDS.find(({ moves }) => type && moves?.includes(type))

export const entryTypesOf = (list: EntryList): string[] =>
  KINDS.filter((kind) => kind.list === list).flatMap(({ entries = [] }) => entries)
