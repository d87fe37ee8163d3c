/** Writes the journal entries that early versions did not create for posted sales invoices and vouchers. */
import { numberOrZero, safeSubtract } from '../../../core/numbers.ts'
import type { Connection } from '../connection.ts'
import {
  accountByCode,
  addAccount,
  type ChartAccount,
  CURRENT_LIABILITY,
  insert,
  linkedAccount,
  type NewAccount,
  newId,
  POSTING,
} from './chart.ts'

interface Invoice {
  id: string
  company_id: string
  invoice_number: string
  date: string
  tax_amount: unknown
  total_amount: unknown
  customer_account: string | null
}

interface Voucher {
  id: string
  company_id: string
  voucher_number: string
  type: string
  date: string
  amount: unknown
  account_id: string | null
  party_account: string | null
}

interface Entry {
  company_id: string
  entry_number: string
  date: string
  description: string
  reference_type: string
  reference_id: string
}

interface Line {
  account: ChartAccount
  debit?: number
  credit?: number
  memo: string
}

const SALES: NewAccount = {
  code: '411000',
  name_ar: 'مبيعات المنتجات والبضائع',
  name_en: 'Product Sales Revenue',
  type: 'REVENUE',
  category: 'OPERATING_REVENUE',
  parent: '41',
  ...POSTING,
}

const VAT: NewAccount = {
  code: '233002',
  name_ar: 'ضريبة القيمة المضافة المستحقة (VAT)',
  name_en: 'Value Added Tax (VAT)',
  ...CURRENT_LIABILITY,
  parent: '23',
  ...POSTING,
}

const RECEIPT = {
  reference_type: 'CUSTOMER_RECEIPT',
  prefix: 'JE-REC-',
  title: 'سند قبض وتحصيل رقم ',
  partyCodes: ['122000', '122', '1100'],
}

const PAYMENT = {
  reference_type: 'SUPPLIER_PAYMENT',
  prefix: 'JE-PAY-',
  title: 'سند صرف وسداد رقم ',
  partyCodes: ['231000', '231', '2100'],
}

/**
 * Does not change the balances of accounts and parties, because posting the documents already did. Documents
 * without an account for their party are skipped.
 */
export function writeMissingEntries(connection: Connection): void {
  for (const invoice of invoicesWithoutEntry(connection)) recordInvoice(connection, invoice)
  for (const voucher of vouchersWithoutEntry(connection)) recordVoucher(connection, voucher)
}

function invoicesWithoutEntry(connection: Connection): Invoice[] {
  return connection.all(
    `SELECT id, company_id, invoice_number, tax_amount, total_amount,
       COALESCE(NULLIF(invoice_date, ''), SUBSTR(created_at, 1, 10), DATE('now')) AS date,
       (SELECT account_id FROM customers WHERE id = customer_id) AS customer_account
     FROM sales_invoices invoice
     WHERE status IN ('POSTED', 'PAID') AND NOT EXISTS (
       SELECT 1 FROM journal_entries
       WHERE company_id = invoice.company_id AND reference_id = invoice.id AND reference_type = 'SALES')`,
  )
}

function vouchersWithoutEntry(connection: Connection): Voucher[] {
  return connection.all(
    `SELECT id, company_id, voucher_number, type, amount, account_id,
       COALESCE(NULLIF(date, ''), DATE('now')) AS date,
       CASE type
         WHEN 'CUSTOMER_RECEIPT' THEN (SELECT account_id FROM customers WHERE id = party_id)
         ELSE (SELECT account_id FROM suppliers WHERE id = party_id) END AS party_account
     FROM erp_payments voucher
     WHERE status = 'POSTED' AND NOT EXISTS (
       SELECT 1 FROM journal_entries WHERE id = voucher.journal_entry_id)`,
  )
}

function recordInvoice(connection: Connection, invoice: Invoice): void {
  const { id, company_id, invoice_number: number, date } = invoice
  const byCode = (...codes: string[]) => accountByCode(connection, company_id, ...codes)
  const customer = linkedAccount(connection, company_id, invoice.customer_account) ?? byCode('122000', '122')
  if (!customer) return

  const total = numberOrZero(invoice.total_amount)
  const tax = numberOrZero(invoice.tax_amount)
  const revenue = byCode('411000', '411', '4010') ?? addAccount(connection, company_id, SALES)
  const lines: Line[] = [
    { account: customer, debit: total, memo: `استحقاق عميل فاتورة رقم ${number}` },
    { account: revenue, credit: safeSubtract(total, tax), memo: `إيرادات مبيعات فاتورة رقم ${number}` },
  ]
  if (tax > 0) {
    const vat = byCode('233002', '233', '2200') ?? addAccount(connection, company_id, VAT)
    lines.push({ account: vat, credit: tax, memo: `ضريبة مبيعات فاتورة رقم ${number}` })
  }
  const entry = {
    company_id,
    entry_number: `JE-SALES-${number}`,
    date,
    description: `فاتورة مبيعات رقم ${number}`,
    reference_type: 'SALES',
    reference_id: id,
  }
  writeEntry(connection, entry, total, lines)
}

function recordVoucher(connection: Connection, voucher: Voucher): void {
  const { id, company_id, voucher_number, date } = voucher
  const isReceipt = voucher.type === RECEIPT.reference_type
  const { reference_type, prefix, title, partyCodes } = isReceipt ? RECEIPT : PAYMENT
  const accountOf = (link: string | null, ...codes: string[]) =>
    linkedAccount(connection, company_id, link) ?? accountByCode(connection, company_id, ...codes)
  const money = accountOf(voucher.account_id, '121000', '121', '1010')
  const party = accountOf(voucher.party_account, ...partyCodes)
  const amount = numberOrZero(voucher.amount)
  if (amount <= 0 || !money || !party) return

  const description = title + voucher_number
  const entry = {
    company_id,
    entry_number: prefix + voucher_number,
    date,
    description,
    reference_type,
    reference_id: id,
  }
  const entryId = writeEntry(connection, entry, amount, [
    { account: isReceipt ? money : party, debit: amount, memo: description },
    { account: isReceipt ? party : money, credit: amount, memo: description },
  ])
  connection.run('UPDATE erp_payments SET journal_entry_id = ? WHERE id = ?', entryId, id)
}

function writeEntry(connection: Connection, entry: Entry, total: number, lines: readonly Line[]): string {
  const id = newId(connection, 'je_', 'journal_entries')
  insert(connection, 'journal_entries', {
    ...entry,
    id,
    status: 'POSTED',
    total_debit: total,
    total_credit: total,
    created_by: 'System Migration',
  })
  for (const { account, debit = 0, credit = 0, memo } of lines) {
    const line = { entry_id: id, account_id: account.id, debit, credit, memo }
    insert(connection, 'journal_lines', { id: newId(connection, 'jl_', 'journal_lines'), ...line })
  }
  return id
}
