import { db } from '../../db/connections.ts'
import { updateRow } from '../../db/rows.ts'
import { MAY_BRING_LEFT_GOODS, ORDER_IN_DAY } from '../../db/stockDays.ts'
import {
  type FiscalYear,
  fiscalYears,
  getFiscalYear,
  resolveFiscalYearIdForDate,
  yearBefore,
} from '../../ledger/fiscal/context.ts'
import { periodsOfYear } from '../../ledger/fiscal/periods.ts'
import { type JournalEntry, type NewLine, writeReversal } from '../../ledger/journal/writer.ts'
import { requireDocument, type WarehouseDocument } from './documents.ts'
import { insertParts, type ReceiptPart, receiptParts } from './entries.ts'

/*
 * Keeps the entries of receipts correct when earlier stock changes.
 *
 * A receipt without a purpose credits capital for goods that the previous year has left, and a supplier account for the
 * others. A receipt of opening goods credits capital alone, but books those that the previous year has left in an entry of
 * their own. Two things can change that split afterwards: a document of the previous year that is posted later, and the
 * reversal of an earlier receipt. The entries of the receipt are then reversed and written again.
 */

/** How much of a product a transaction has moved in one fiscal year. */
interface MovedQuantity {
  company_id: string
  product_id: string
  fiscal_year_id: string
  quantity: number
  /** The row of the first receipt or count that the transaction has reversed, if any. */
  reversedRow: number | null
  author: string | null
}

/**
 * Corrects the entries of receipts whose split is changed by the stock moves after row `lastMove`. Called at the end of
 * the transaction.
 */
export function updateReceiptEntries(lastMove: number): void {
  const moved = db.all<MovedQuantity>(
    `SELECT company_id, product_id, fiscal_year_id, SUM(ABS(stock_change)) AS quantity, MAX(created_by) AS author,
       MIN((SELECT ${ORDER_IN_DAY('undone')} FROM stock_moves undone
         WHERE undone.id = sm.undoes AND sm.reference_type = 'WAREHOUSE_DOCUMENT' AND sm.type <> 'IN')) AS reversedRow
     FROM stock_moves sm NOT INDEXED WHERE rowid > ? AND fiscal_year_id IS NOT NULL
     GROUP BY company_id, product_id, fiscal_year_id`,
    lastMove,
  )
  const receipts = new Map<string, MovedQuantity>()
  for (const goods of moved)
    for (const year of yearsAffected(goods))
      for (const { id } of receiptsIn(year, goods)) receipts.set(id, goods)
  for (const [id, { company_id, author }] of receipts) correctEntries(requireDocument(company_id, id), author)
}

/**
 * The next fiscal year and, after a reversal, the same one, because later receipts may now bring in what the reversed
 * one had brought.
 */
const yearsAffected = ({ company_id, fiscal_year_id: own, reversedRow }: MovedQuantity): FiscalYear[] =>
  fiscalYears(company_id).filter((year) => {
    const before = yearBefore(year)
    return before && (before.id === own || (reversedRow !== null && year.id === own))
  })

/**
 * The receipts of a product that may have brought in what the previous year has left. Those are the first ones of the
 * year, up to that quantity before or after the transaction. A reversal in the same year affects only receipts written
 * after the reversed one.
 */
const receiptsIn = (
  year: FiscalYear,
  { product_id, fiscal_year_id, quantity, reversedRow }: MovedQuantity,
): { id: string }[] =>
  db.all(
    `SELECT DISTINCT id FROM (
       SELECT document.id, ${ORDER_IN_DAY('sm')} AS row, SUM(sm.quantity)
           OVER (PARTITION BY sm.warehouse_id ORDER BY ${ORDER_IN_DAY('sm')}, sm.rowid) - sm.quantity AS earlier
       FROM stock_moves sm CROSS JOIN warehouse_documents document ON document.id = sm.reference_id
       WHERE sm.product_id = ? AND sm.fiscal_year_id = ? AND sm.type = 'IN' AND sm.reference_type = 'WAREHOUSE_DOCUMENT'
         AND sm.undoes IS NULL
         AND ${MAY_BRING_LEFT_GOODS('document')} AND document.status = 'POSTED')
     WHERE earlier < ? + (SELECT TOTAL(held_in_year) FROM stock_days
       WHERE product_id = ? AND fiscal_year_id = ? AND is_latest AND held_in_year > 0) AND row > ?`,
    product_id,
    year.id,
    quantity,
    product_id,
    yearBefore(year)?.id,
    year.id === fiscal_year_id ? reversedRow : 0,
  )

type BookedPart = JournalEntry & Pick<ReceiptPart, 'capital' | 'standard'> & { stockAccount: string }

const bookedParts = ({ company_id, id }: WarehouseDocument): BookedPart[] =>
  db.all<BookedPart>(
    `SELECT je.*, TOTAL(IIF(account.type = 'EQUITY', line.credit, 0)) AS capital,
       TOTAL(IIF(account.type = 'EQUITY', 0, line.credit)) AS standard,
       MAX(IIF(line.debit > 0, line.account_id, NULL)) AS stockAccount
     FROM journal_entries je JOIN journal_lines line ON line.entry_id = je.id
       JOIN accounts account ON account.id = line.account_id
     WHERE je.company_id = ? AND je.reference_type = 'WAREHOUSE_DOCUMENT' AND je.reference_id = ? AND je.status = 'POSTED'
     GROUP BY je.id ORDER BY je.rowid`,
    company_id,
    id,
  )

function correctEntries(document: WarehouseDocument, author: string | null): void {
  const booked = bookedParts(document)
  const date = openDayFrom(document)
  if (booked.length === 0 || !date) return
  // Keep the booked inventory account. If the warehouse has another one by now, a separate entry has moved the value
  // there.
  const withBookedAccount = (line: NewLine) =>
    line.debit ? { ...line, account_id: booked[0]?.stockAccount ?? '' } : line
  const parts = receiptParts(document).map((part) => ({ ...part, lines: part.lines.map(withBookedAccount) }))
  const amountsOf = (all: readonly (BookedPart | ReceiptPart)[]) =>
    JSON.stringify(all.map((part) => [part.repeats_earlier_year ?? null, part.capital, part.standard]))
  if (amountsOf(booked) === amountsOf(parts)) return
  const authorizedBy = db.get<{ name: string }>('SELECT name FROM users WHERE id = ?', author)?.name ?? ''
  for (const entry of booked)
    writeReversal(entry, { date, authorizedBy, reason: 'تغيّر نصيب رأس المال من بضاعة السند بحركة سُجلت بعده' })
  const journal_entry_id = insertParts(document, parts, author, date)
  updateRow('warehouse_documents', document.id, { journal_entry_id })
}

/**
 * The day of a receipt, or the first later day in an open month, because closed months were already reported. Undefined
 * if the fiscal year is closed.
 */
function openDayFrom({ company_id, document_date: day }: WarehouseDocument): string | undefined {
  const yearId = resolveFiscalYearIdForDate(company_id, day) ?? ''
  if (getFiscalYear(company_id, yearId)?.is_closed) return undefined
  const periods = periodsOfYear(yearId)
  const open = periods.find(({ status, end_date }) => status === 'OPEN' && end_date >= day)
  if (!open) return periods.length === 0 ? day : undefined
  return open.start_date > day ? open.start_date : day
}
