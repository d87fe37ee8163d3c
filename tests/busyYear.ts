import { recomputeAccountDays } from '../src/db/accountDays.ts'
import { db } from '../src/db/connections.ts'
import { insertRow } from '../src/db/rows.ts'
import { getAccountByCode } from '../src/ledger/chart/accounts.ts'
import { seedDefaultAccounts } from '../src/ledger/chart/template.ts'
import { addBusyWorkshop } from './busyWorkshop.ts'
import { COMPANY } from './company.ts'
import { recomputeStoredStock } from './storedStock.ts'

const INVOICES = 100_000
const VOUCHERS = 66_000
const ATTENDANCE = 250_000
const ORDERS = 5000
const EMPLOYEES = 1000
const ISSUES = 25_000
const ENTRIES_BY_HAND = 1000
const CUSTOMERS = 2000
const PRODUCTS = 5000

/** Inserts generated rows. Each value is an SQL expression, in which `i` is the number of the row. */
export function insertMany(rows: number, table: string, values: Readonly<Record<string, string>>): void {
  db.run(
    `WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ${rows})
     INSERT INTO ${table} (${Object.keys(values)}) SELECT ${Object.values(values)} FROM n`,
  )
}

const company_id = `'${COMPANY}'`
const dayOf = (rows: number) => `DATE('2026-01-01', (i * 364 / ${rows}) || ' days')`

/**
 * Adds posted entries with the same lines. Each amount is an SQL expression, in which `i` is the number of
 * the entry.
 */
function addEntries(
  kind: string,
  rows: number,
  header: Readonly<Record<string, string>>,
  lines: readonly { account: string; debit?: string; credit?: string }[],
): void {
  insertMany(rows, 'journal_entries', {
    id: `'${kind}_' || i`,
    company_id,
    date: dayOf(rows),
    status: "'POSTED'",
    fiscal_year_id: "'fy_2026'",
    ...header,
  })
  for (const [index, { account, debit = '0', credit = '0' }] of lines.entries())
    insertMany(rows, 'journal_lines', {
      id: `'${kind}_${index}_' || i`,
      entry_id: `'${kind}_' || i`,
      account_id: account,
      debit,
      credit,
    })
}

/**
 * Adds the year 2026 of the large company that all performance limits refer to: 100,000 sales invoices,
 * 66,000 receipts, 684,000 journal lines, 250,000 attendance records and 5,000 production orders. Each
 * invoice has a stock move, and one in fifty is unpaid. One in ten manual entries is a draft.
 */
export function fillYear(): void {
  db.transaction(() => {
    const [start_date, end_date] = ['2026-01-01', '2026-12-31']
    insertRow('fiscal_years', {
      id: 'fy_2026',
      company_id: COMPANY,
      name: '2026',
      start_date,
      end_date,
      is_active: 1,
    })
    seedDefaultAccounts(COMPANY)
    const account = (code: string) => `'${getAccountByCode(COMPANY, code)?.id}'`
    const customerAccount = `'acc_cust_' || (i % ${CUSTOMERS} + 1)`
    insertMany(CUSTOMERS, 'accounts', {
      id: "'acc_cust_' || i",
      company_id,
      code: "'122000' || PRINTF('%04d', i)",
      name_ar: "'عميل ' || i",
      type: "'ASSET'",
      parent_id: account('122000'),
    })
    insertMany(CUSTOMERS, 'customers', {
      id: "'cust_' || i",
      company_id,
      code: "'C-' || i",
      name: "'عميل ' || i",
      account_id: "'acc_cust_' || i",
    })
    insertMany(PRODUCTS, 'products', {
      id: "'prd_' || i",
      company_id,
      sku: "'P-' || i",
      name: "'صنف ' || i",
      cost_price: 'i % 90',
      stock_quantity: 'i % 200',
      min_quantity: '5',
    })
    insertMany(INVOICES, 'sales_invoices', {
      id: "'sinv_' || i",
      company_id,
      invoice_number: "'INV-' || i",
      invoice_date: dayOf(INVOICES),
      due_date: dayOf(INVOICES),
      customer_id: `'cust_' || (i % ${CUSTOMERS} + 1)`,
      customer_name: `'عميل ' || (i % ${CUSTOMERS} + 1)`,
      total_amount: 'i % 1000 + 114',
      tax_amount: '14',
      remaining_amount: 'IIF(i % 50, 0, i % 1000 + 114)',
      status: "IIF(i % 50, 'PAID', 'POSTED')",
    })
    insertMany(INVOICES, 'sales_invoice_lines', {
      id: "'line_' || i",
      invoice_id: "'sinv_' || i",
      product_id: `'prd_' || (i % ${PRODUCTS} + 1)`,
      quantity: 'i % 40 + 1',
      tax_amount: '14',
      total_amount: 'i % 1000 + 114',
    })
    addEntries(
      'je',
      INVOICES,
      {
        entry_number: "'JE-SALES-INV-' || i",
        description: "'قيد فاتورة مبيعات رقم INV-' || i",
        reference_type: "'SALES'",
        reference_id: "'sinv_' || i",
      },
      [
        { account: customerAccount, debit: 'i % 1000 + 114' },
        { account: account('411000'), credit: 'i % 1000 + 100' },
        { account: account('233002'), credit: '14' },
        { account: account('311000'), debit: 'i % 900 + 50' },
        { account: account('123000'), credit: 'i % 900 + 50' },
      ],
    )
    addEntries(
      'jr',
      VOUCHERS,
      {
        entry_number: "'JE-REC-' || i",
        description: "'سند قبض رقم REC-' || i",
        reference_type: "'CUSTOMER_RECEIPT'",
        reference_id: "'rec_' || i",
      },
      [
        { account: account('121000'), debit: 'i % 1000 + 114' },
        { account: customerAccount, credit: 'i % 1000 + 114' },
      ],
    )
    insertMany(VOUCHERS, 'erp_payments', {
      id: "'rec_' || i",
      company_id,
      voucher_number: "'REC-' || i",
      type: "'CUSTOMER_RECEIPT'",
      party_id: `'cust_' || (i % ${CUSTOMERS} + 1)`,
      party_name: `'عميل ' || (i % ${CUSTOMERS} + 1)`,
      invoice_id: "'sinv_' || i",
      amount: 'i % 1000 + 114',
      date: dayOf(VOUCHERS),
      account_id: account('121000'),
      status: "'POSTED'",
      journal_entry_id: "'jr_' || i",
    })
    addEntries(
      'jp',
      ISSUES,
      {
        entry_number: "'JE-PROD-' || i",
        description: "'صرف خامات رقم ' || i",
        reference_type: "'PRODUCTION_ISSUE'",
      },
      [
        { account: account('311000'), debit: 'i % 90 + 1' },
        { account: account('123000'), credit: 'i % 90 + 1' },
      ],
    )
    addEntries(
      'jm',
      ENTRIES_BY_HAND,
      {
        entry_number: "'JE-' || i",
        description: "'مصروف رقم ' || i",
        reference_type: "'MANUAL'",
        status: "IIF(i % 10, 'POSTED', 'DRAFT')",
      },
      [
        { account: account('322000'), debit: 'i % 90 + 1' },
        { account: account('121000'), credit: 'i % 90 + 1' },
      ],
    )
    // Each product receives as much as is sold of it, and the quantity that is left in the end.
    insertMany(PRODUCTS, 'stock_moves', {
      id: "'sm_opening_' || i",
      company_id,
      move_number: "'SM-0-' || i",
      product_id: "'prd_' || i",
      type: "'IN'",
      quantity: `${INVOICES / PRODUCTS} * ((i - 1) % 40 + 1) + i % 200`,
      reference_type: "'OPENING'",
      move_date: "'2026-01-01'",
      fiscal_year_id: "'fy_2026'",
    })
    insertMany(INVOICES, 'stock_moves', {
      id: "'sm_' || i",
      company_id,
      move_number: "'SM-' || i",
      product_id: `'prd_' || (i % ${PRODUCTS} + 1)`,
      type: "IIF(i % 2, 'OUT', 'IN')",
      quantity: 'i % 40 + 1',
      reference_type: "IIF(i % 2, 'SALES_INVOICE', 'MANUAL')",
      reference_id: "'sinv_' || i",
      move_date: dayOf(INVOICES),
      fiscal_year_id: "'fy_2026'",
    })
    insertMany(EMPLOYEES, 'employees', {
      id: "'emp_' || i",
      company_id,
      code: "'EMP-' || PRINTF('%04d', i)",
      name: "'موظف ' || i",
      status: "'ACTIVE'",
    })
    insertMany(ATTENDANCE, 'attendance_records', {
      id: "'att_' || i",
      company_id,
      code: "'ATT-' || PRINTF('%04d', i)",
      employee_id: `'emp_' || (i % ${EMPLOYEES} + 1)`,
      attendance_date: `DATE('2026-01-01', (i / ${EMPLOYEES}) || ' days')`,
      status: "IIF(i % 9, 'PRESENT', 'LATE')",
      check_in: "'09:00'",
      check_out: "'17:00'",
      worked_minutes: '480',
      worked_hours: '8',
      late_minutes: 'IIF(i % 9, 0, 20)',
    })
    insertMany(INVOICES, 'audit_logs', {
      id: "'act_' || i",
      company_id,
      user_name: "'مستخدم ' || (i % 12)",
      action: "IIF(i % 2, 'POST_SALES_INVOICE', 'CREATE_SALES_INVOICE')",
      module: "'SALES'",
      entity_type: "'SalesInvoice'",
      entity_id: "'sinv_' || i",
      new_values:
        "JSON_OBJECT('invoice_number', 'INV-' || i, 'total_amount', i % 1000 + 114, 'status', 'POSTED')",
      created_at: `STRFTIME('%Y-%m-%dT%H:%M:%fZ', '2026-01-01', (i * 300) || ' seconds')`,
    })
    addBusyWorkshop(ORDERS, 10)
    recomputeStoredStock()
    recomputeAccountDays(db)
  })
}

/** The baseline for benchmarks of balances: reads the same rows without any further work. */
export const readAccountDays = () =>
  db.all(
    `SELECT account_id, SUM(debit), SUM(credit) FROM account_days
     WHERE company_id = ? AND is_latest GROUP BY account_id`,
    COMPANY,
  )
