/** The journal entries of warehouse documents. */
import { sum } from '../../../core/aggregates.ts'
import { round } from '../../../core/numbers.ts'
import { bookDecimals } from '../../company/localization.ts'
import { db } from '../../db/connections.ts'
import { ORDER_IN_DAY } from '../../db/stockDays.ts'
import type { Account } from '../../ledger/chart/accounts.ts'
import { ensureChart } from '../../ledger/chart/template.ts'
import { generatePrefixedEntryNumber } from '../../ledger/journal/numbers.ts'
import { insertEntry, type NewEntry, type NewLine } from '../../ledger/journal/writer.ts'
import {
  COUNT_GAIN_ACCOUNTS,
  COUNT_LOSS_ACCOUNTS,
  getPostingAcc,
  requireOffsetAccount,
  resolveWarehouseAccount,
} from './accounts.ts'
import { requireCapitalAccount } from './capitalAccount.ts'
import { baseUnitCost, type WarehouseDocument, warehouseIdOf } from './documents.ts'
import { evaluateVoucherItemsEligibility } from './firstReceipts.ts'
import { isAdjusting, type Purpose } from './kinds.ts'
import { changesBy } from './stockChanges.ts'

/** Codes of the accounts on the other side of the stock. The first one that the company has is used. */
const ACCOUNTS = {
  owed: ['2310000', '231000', '231001', '231', '2110', '2100'],
  gifts: ['421000', '311005', '421', '4200'],
  production: ['124000', '124', '2310000', '231000', '231'],
  used: ['311006', '5020', '511001', '311000', '311'],
  lost: COUNT_LOSS_ACCOUNTS,
  found: COUNT_GAIN_ACCOUNTS,
}

/**
 * Words in the reason or notes that select another account if the document has no purpose. They also match within longer
 * words.
 */
const GIFT_WORDS = ['فائض', 'أرباح', 'هدية', 'بونص', 'تسوية', 'gain', 'bonus']
const LOSS_WORDS = ['تلف', 'عجز', 'فاقد', 'إتلاف', 'خسائر', 'scrap', 'loss', 'shrinkage']

/** An account, and the text of its line. The document's number is appended to the text. */
type LineTemplate = readonly [account: 'stock' | 'destination' | keyof typeof ACCOUNTS, memo: string]
type EntryTemplate = readonly [debit: LineTemplate, credit: LineTemplate]

const ISSUE: EntryTemplate = [
  ['used', 'تكلفة منصرف مخزني'],
  ['stock', 'صرف بضاعة من المخزون'],
]

const ENTRIES = {
  ISSUE,
  PROD_ISSUE: ISSUE,
  PROD_RETURN: [
    ['stock', 'إرجاع مواد من الإنتاج'],
    ['used', 'تخفيض تكلفة منصرف مخزني'],
  ],
  FG_RECEIPT: [
    ['stock', 'إثبات وارد منتج تام'],
    ['production', 'إنتاج تام - تسوية تشغيل'],
  ],
  TRANSFER: [
    ['destination', 'تحويل مخزني وارد'],
    ['stock', 'تحويل مخزني منصرف'],
  ],
  SURPLUS: [
    ['stock', 'إثبات فائض جرد مخزني'],
    ['found', 'أرباح تسوية جرد'],
  ],
  SHORTAGE: [
    ['lost', 'خسائر وعجز جرد مخزني'],
    ['stock', 'تخفيض مخزون ناتج عن عجز الجرد'],
  ],
} satisfies Record<string, EntryTemplate>

/**
 * Books a posted document and returns the id of its first entry. Returns null if the document has no value, if an
 * account is missing, or if it reverses another document, whose own entry is then reversed instead.
 */
export function generateDocumentJournalEntry(
  document: WarehouseDocument,
  poster: string | null,
): string | null {
  ensureChart(document.company_id)
  if (isReversal(document)) return null
  const isReceipt = document.doc_type === 'RECEIPT'
  const parts = isReceipt ? receiptParts(document) : [{ lines: linesOf(document) }]
  return insertParts(document, parts, poster)
}

/** Writes the entries of a document. Returns the id of the first one. */
function insertParts(
  { company_id, id, document_number, document_date: date }: WarehouseDocument,
  parts: readonly Part[],
  poster: string | null,
): string | null {
  const entries = parts
    .filter(({ lines }) => lines.length > 0)
    .map(({ lines, notes, repeats_earlier_year }) =>
      insertEntry(
        {
          company_id,
          entry_number: generatePrefixedEntryNumber(company_id, 'JE-WD-'),
          date,
          description: `قيد يومية تسوية مخزنية للسند ${document_number}`,
          reference_type: 'WAREHOUSE_DOCUMENT',
          reference_id: id,
          notes,
          repeats_earlier_year,
          created_by: poster,
          posted_by: poster,
        },
        lines.map((line) => ({ ...line, memo: `${line.memo} سند ${document_number}` })),
        'je_wd_',
      ),
    )
  return entries[0] ?? null
}

/** One of the entries of a document. */
interface Part extends Pick<NewEntry, 'notes' | 'repeats_earlier_year'> {
  lines: NewLine[]
}

const LEFT_GOODS: Partial<Part> = { repeats_earlier_year: 1, notes: 'بضاعة باقية من السنة السابقة' }
const NEW_GOODS: Partial<Part> = { repeats_earlier_year: 0, notes: 'بضاعة لم تكن باقية من السنة السابقة' }

const isReversal = ({ id }: WarehouseDocument): boolean =>
  db.get('SELECT 1 FROM warehouse_documents WHERE reversal_document_id = ?', id) !== undefined

function linesOf(document: WarehouseDocument): NewLine[] {
  const { company_id, doc_type, items, total_amount } = document
  const decimals = bookDecimals(company_id)
  if (doc_type === 'RECEIPT') return []
  if (!isAdjusting(doc_type)) return balancedLines(document, ENTRIES[doc_type], round(total_amount, decimals))
  // The stock may have changed since the draft was created, so the actual differences are booked, not those in the
  // draft.
  const changes = changesBy(document)
  const worth = items.map((item, line) => baseUnitCost(item) * (changes[line] ?? 0))
  const difference = sum(worth, undefined, decimals)
  return balancedLines(document, difference > 0 ? ENTRIES.SURPLUS : ENTRIES.SHORTAGE, Math.abs(difference))
}

/** Two lines with the same amount. None if an account is missing or both are the same. */
function balancedLines(
  document: WarehouseDocument,
  [debit, credit]: EntryTemplate,
  amount: number,
): NewLine[] {
  if (amount <= 0) return []
  const debited = accountOf(document, debit[0])
  const credited = accountOf(document, credit[0])
  if (!debited || !credited || debited.id === credited.id) return []
  return [
    { account_id: debited.id, debit: amount, memo: debit[1] },
    { account_id: credited.id, credit: amount, memo: credit[1] },
  ]
}

function accountOf(document: WarehouseDocument, name: LineTemplate[0]): Account | undefined {
  const { company_id, destination_warehouse_id } = document
  if (name === 'stock') return resolveWarehouseAccount(company_id, warehouseIdOf(document))
  if (name === 'destination') return resolveWarehouseAccount(company_id, destination_warehouse_id)
  const isLost = name === 'used' && isFor('LOST', document, LOSS_WORDS)
  return getPostingAcc(company_id, ACCOUNTS[isLost ? 'lost' : name])
}

/**
 * Goods that the previous fiscal year has left get an entry of their own if the receipt also brings others. Reports
 * over several years leave that entry out, because it repeats the previous year.
 */
function receiptParts(document: WarehouseDocument): Part[] {
  const { company_id, id, items, document_date, purpose } = document
  const split = evaluateVoucherItemsEligibility(items, {
    companyId: company_id,
    date: document_date,
    documentId: id,
    warehouseId: warehouseIdOf(document),
    purpose,
    ...firstPostingOf(document),
  })
  const { capitalTotalAmount: capital, standardTotalAmount: standard, leftTotalAmount: left } = split
  const newGoods = round(capital - left, bookDecimals(company_id))
  const part = (capital: number, standard: number, goods?: Partial<Part>): Part => ({
    ...goods,
    lines: receiptLines(document, capital, standard),
  })
  // Without a purpose, reports determine themselves whether an entry repeats the previous year (`documentKinds.ts`).
  if (left <= 0 || newGoods + standard <= 0)
    return [part(capital, standard, purpose ? { repeats_earlier_year: left > 0 ? 1 : 0 } : {})]
  return [part(left, 0, LEFT_GOODS), part(newGoods, standard, NEW_GOODS)]
}

/** Whether a receipt corrects another one, and the row of the first move of its goods. A correction has that of the other. */
function firstPostingOf({ company_id, id }: WarehouseDocument) {
  const first = db.get<{ row: number; isCorrection: number }>(
    `SELECT ${ORDER_IN_DAY('sm')} AS row, in_place_of IS NOT NULL AS isCorrection FROM stock_moves sm
     WHERE company_id = ? AND reference_id = ? ORDER BY 1 LIMIT 1`,
    company_id,
    id,
  )
  return { row: first?.row ?? 0, isCorrection: Boolean(first?.isCorrection) }
}

/** Goods contributed by the owners are credited to capital, all others to a liability or gain account. */
function receiptLines(document: WarehouseDocument, capital: number, standard: number): NewLine[] {
  const { company_id } = document
  const debit = round(capital + standard, bookDecimals(company_id))
  const stock = debit > 0 ? accountOf(document, 'stock') : undefined
  if (!stock) return []
  const lines: NewLine[] = [{ account_id: stock.id, debit, memo: 'إثبات وارد مخزني' }]
  if (capital > 0) {
    const account = requireCapitalAccount(company_id)
    lines.push({ account_id: account.id, credit: capital, memo: 'رأس المال - رصيد مخزني افتتاحي وارد' })
  }
  if (standard > 0) {
    const account = isFor('GAIN', document, GIFT_WORDS)
      ? requireOffsetAccount(company_id, ACCOUNTS.gifts)
      : requireOffsetAccount(company_id, ACCOUNTS.owed, '2310000')
    lines.push({ account_id: account.id, credit: standard, memo: 'استحقاق بضاعة واردة' })
  }
  return lines
}

/** Whether the document has this purpose. If none was stated, it has to mention one of the words. */
function isFor(
  wanted: Purpose,
  { purpose, reason, notes }: WarehouseDocument,
  words: readonly string[],
): boolean {
  if (purpose) return purpose === wanted
  const text = `${reason} ${notes}`.toLowerCase()
  return words.some((word) => text.includes(word))
}
