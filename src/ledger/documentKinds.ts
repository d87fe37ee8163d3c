/**
 * The kinds of documents that journal entries and stock moves stem from. Each subject registers its own in a module
 * that is loaded with it, and whoever reads entries or moves asks here.
 */

/** The lists of the journal. What is automated comes from documents without a list of their own. */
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
  /** As texts speak of one of them: "فاتورة المبيعات رقم 7". */
  name: string
  /** Where they lie. What people write into the journal itself lies nowhere else. */
  table?: string
  /** The column with their number, if they have one. */
  number?: string
  /** The types under which entries name them, those in older files included. */
  entries?: readonly string[]
  list?: EntryList
  /** The condition on an entry `je` for it to bring into a year no more than what the one before has left. */
  opensYear?: string
  /** Whether people write these entries themselves. */
  isByHand?: boolean
  /** Whether the journal moves the balance of the party too. Other documents do that themselves. */
  movesParties?: boolean
  /** Where its entries are put right if it has no screen that takes it back: in the journal, or by an adjustment. */
  undoneBy?: 'JOURNAL' | 'ADJUSTMENT'
  /** The types under which stock moves name them. */
  moves?: readonly string[]
  /** Whether a company keeps what they do to its goods out of the ledger. */
  isUnbooked?(companyId: string): boolean
  /** Those of the types under which goods come in, and the condition on the document for them to count. */
  bringsGoods?: { as: readonly string[]; when: string }
  /** What readers of a stock move are told of its document, and how a page opens it. */
  source?(move: SourcedMove): SourceDocument | undefined
}

/** What a stock move says of its document. */
export interface SourcedMove {
  id: string
  company_id: string
  type: string
  move_number: string | null
  reference_type: string | null
  reference_id: string | null
  created_at: string
}

/** What a move's reader sees of the document behind it. Some kinds of document say more than others. */
export interface SourceDocument {
  type: string
  type_label: string
  id: string
  document_number: string | null
  document_date: string
  status: string
  status_label: string
  /** Whether a page can open it, and the name of what opens it there. */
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

/** The types of the entries that a list of the journal is made of. */
export const entryTypesOf = (list: EntryList): string[] =>
  KINDS.filter((kind) => kind.list === list).flatMap(({ entries = [] }) => entries)
