import assert from 'node:assert/strict'
import { it } from 'node:test'
import { settings } from '../src/company/settings.ts'
import { getDashboardMetrics } from '../src/dashboard/dashboard.ts'
import { getMonthlyBusinessAnalytics } from '../src/dashboard/monthlyAnalytics.ts'
import { insertRow } from '../src/db/rows.ts'
import { getEmployeeLedgerActivityReport } from '../src/hr/reports/employeeAccounts.ts'
import { getAccountByCode, insertAccount } from '../src/ledger/chart/accounts.ts'
import { seedDefaultAccounts } from '../src/ledger/chart/template.ts'
import { insertEntry } from '../src/ledger/journal/writer.ts'
import { getSalesAndCustomersReport } from '../src/reports/salesReport.ts'
import { getAccountsReceivableAging, getCashFlowStatement } from '../src/reports/summaries.ts'
import { addYear } from './fiscal.ts'
import { COMPANY, ctxOf } from './harness.ts'

it('every report shows three decimals for a company whose currency has them', async () => {
  const company_id = COMPANY
  const AMOUNT = 1.086
  settings.write(COMPANY, 'number_decimal_places', '3', 'general')
  addYear(2026, { is_active: 1 })
  seedDefaultAccounts(COMPANY)
  const cash = getAccountByCode(COMPANY, '121000')?.id ?? ''
  const { id: wages } = insertAccount(COMPANY, {
    code: '235901',
    name_ar: 'مستحقات منى',
    type: 'LIABILITY',
    category: null,
  })
  insertRow('employees', { id: 'mona', company_id, code: 'E-1', name: 'منى', account_id: wages })
  const header = { company_id, entry_number: 'JE-1', description: 'قيد', reference_type: 'MANUAL' }
  insertEntry({ ...header, date: '2026-01-20', created_by: null }, [
    { account_id: cash, debit: AMOUNT },
    { account_id: wages, credit: AMOUNT },
  ])
  const date = '2026-03-01'
  insertRow('sales_invoices', {
    id: 'sinv',
    company_id,
    invoice_number: 'INV-1',
    invoice_date: date,
    status: 'POSTED',
    subtotal: AMOUNT,
    total_amount: AMOUNT,
    remaining_amount: AMOUNT,
  })
  const voucher = { voucher_number: 'REC-1', type: 'CUSTOMER_RECEIPT', party_name: 'نقدي', account_id: cash }
  insertRow('erp_payments', { id: 'rec', company_id, date, amount: AMOUNT, status: 'POSTED', ...voucher })

  const flow = getCashFlowStatement(COMPANY, date)
  const everything = { fiscalYearId: null, periodId: null, customerId: null, status: null }
  const sales = await getSalesAndCustomersReport(COMPANY, { ...everything, dateFrom: null, dateTo: null })
  const [staff] = getEmployeeLedgerActivityReport(COMPANY).accounts
  const { kpis } = await getDashboardMetrics(COMPANY, ctxOf())
  const { summary } = getMonthlyBusinessAnalytics(COMPANY, 'fy', '2026-12-31')
  const read = {
    opening: flow.openingBalance,
    received: flow.customerReceipts,
    sold: sales.summary.totalInvoiced,
    invoice: sales.invoices[0]?.total_amount,
    customer: sales.customers[0]?.net_sales,
    owed: staff?.closing_balance,
    moved: staff?.transactions[0]?.credit,
    outstanding: getAccountsReceivableAging(COMPANY, date).totalOutstanding,
    revenue: kpis.monthlyRevenue,
    charted: summary.totalSales,
  }
  assert.deepEqual(read, Object.fromEntries(Object.keys(read).map((name) => [name, AMOUNT])))
  assert.deepEqual([flow.closingBalance, kpis.cashOnHand], [2.172, 2.172])
  assert.equal(sales.reconciliation.revenueReconciliation.difference, AMOUNT)
})
