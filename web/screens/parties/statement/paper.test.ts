import assert from 'node:assert/strict'
import { it } from 'node:test'
import { getAccountByCode } from '../../../../src/ledger/chart/accounts.ts'
import { makeActive } from '../../../../src/ledger/fiscal/context.ts'
import { createFiscalYear } from '../../../../src/ledger/fiscal/years.ts'
import { createJournalEntry } from '../../../../src/ledger/journal/entries.ts'
import { getGeneralLedger, type LedgerFilters } from '../../../../src/ledger/journal/generalLedger.ts'
import { reverseJournalEntry } from '../../../../src/ledger/journal/posting.ts'
import { CUSTOMERS } from '../../../../src/parties/kinds.ts'
import { createParty } from '../../../../src/parties/maintenance.ts'
import { createInvoice } from '../../../../src/trading/invoices/creation.ts'
import { SIDES } from '../../../../src/trading/sides.ts'
import { COMPANY, ctxOf } from '../../../../tests/harness.ts'
import { statementOf } from './account.ts'
import { buildPrintablePartnerActivityHtml } from './paper.ts'

const ctx = ctxOf()
const addYear = (name: string) =>
  createFiscalYear(ctx, { name, start_date: `${name}-01-01`, end_date: `${name}-12-31` }).id
const old = addYear('2025')
const current = addYear('2026')

/** The account of a customer with an unpaid invoice of last December. */
function accountOwing(name: string, unit_price: number): string {
  const { id, account_id } = createParty(ctx, CUSTOMERS, { name })
  createInvoice(ctx, SIDES.sales, {
    customer_id: id,
    invoice_date: '2025-12-20',
    auto_post: true,
    items: [{ description: 'خدمة', quantity: 1, unit_price, tax_rate: 14 }],
  })
  return account_id as string
}

const customerAccount = accountOwing('ورشة الفجر', 5000)
const otherAccount = accountOwing('مؤسسة الهدى', 100)
makeActive(COMPANY, current)

/** The printed statement as plain text. */
async function paperOf(accountId: string, dates: Pick<LedgerFilters, 'dateFrom' | 'dateTo'> = {}) {
  const asked = { partnerType: 'CUSTOMER', partnerId: '', partnerName: '' } as const
  const { dateFrom = '', dateTo = '' } = dates
  const data = await getGeneralLedger(COMPANY, { accountId, ...dates })
  const paper = buildPrintablePartnerActivityHtml(
    statementOf({ ...asked, dateFrom, dateTo }, { id: accountId }, data),
  )
  return paper.slice(paper.indexOf('<body>')).replace(/<[^>]*>/g, '')
}

const MISSING =
  /السنة السابقة برصيد EGP\s5,700\.00 \(مدين\) لم يُدخل.*الرصيد شاملاً إياه: EGP\s5,700\.00 \(مدين\)/

const openWith = (account_id: string, debit: number) =>
  createJournalEntry(ctx, {
    date: '2026-01-01',
    reference_type: 'OPENING',
    status: 'POSTED',
    lines: [
      { account_id, debit },
      { account_id: getAccountByCode(COMPANY, '211000')?.id as string, credit: debit },
    ],
  })

it("names the fiscal year, and last year's balance until an opening entry has carried it over", async () => {
  const early = await paperOf(customerAccount)
  assert.match(early, /السنة المالية 2026/)
  assert.match(early, MISSING)
  assert.doesNotMatch(early, /رصيد متزن/)

  openWith(otherAccount, 114)
  assert.match(await paperOf(customerAccount), MISSING, 'the opening entry belongs to another account')
  assert.doesNotMatch(await paperOf(otherAccount), /السنة السابقة/)

  const { id } = openWith(customerAccount, 5700)
  const opened = await paperOf(customerAccount)
  assert.match(opened, /مدين \(مستحق على العميل\)/)
  assert.doesNotMatch(opened, /السنة السابقة/)
  reverseJournalEntry(ctx, id, 'خطأ')
  assert.match(await paperOf(customerAccount), MISSING)
})

it('prints no balance for dates outside the viewed fiscal year', async () => {
  makeActive(COMPANY, old)
  const paper = await paperOf(customerAccount, { dateFrom: '2026-12-01', dateTo: '2026-12-31' })
  assert.match(paper, /السنة المالية 2025/)
  assert.match(paper, /هذه الأيام تقع في سنة مالية أخرى/)
  assert.doesNotMatch(paper, /5,700|رصيد متزن/)
})
