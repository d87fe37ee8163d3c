/** Assertions that stored balances, quantities and pay agree with the entries and moves they follow from. */
import assert from 'node:assert/strict'
import { round } from '../core/numbers.ts'
import { REFERENCE_TYPE_LABELS_AR } from '../core/referenceTypes.ts'
import { db } from '../src/db/connections.ts'
import { PARTIES } from '../src/ledger/chart/holders.ts'
import { kindOfEntry, kindOfMove } from '../src/ledger/documentKinds.ts'
import { foldStock, readMoves } from '../src/stock/reading.ts'
import { COMPANY } from './company.ts'
import './documentKinds.ts'

/** Posted entries, and those that a later entry has reversed. */
const AFFECTS_BALANCES = "je.status = 'POSTED' OR je.reversal_entry_id IS NOT NULL"

/** Far below the smallest unit of any currency, and above the floating-point error of sums. */
const DIFFERS = '> 0.000001'

const PARTY_BALANCES = PARTIES.map(
  ({ table, link }) => `SELECT company_id, name, balance, ${link} AS account_id FROM ${table}`,
).join(' UNION ALL ')

/** Each query finds one kind of inconsistency in the ledger, so its result must be empty. */
const LEDGER_INCONSISTENCIES = {
  'entries that are unbalanced, or whose totals differ from their lines': `
    SELECT je.entry_number, SUM(line.debit) AS debit, SUM(line.credit) AS credit, je.total_debit
    FROM journal_entries je LEFT JOIN journal_lines line ON line.entry_id = je.id
    WHERE je.company_id = ? GROUP BY je.id
    HAVING ABS(TOTAL(line.debit) - TOTAL(line.credit)) ${DIFFERS}
      OR ABS(TOTAL(line.debit) - je.total_debit) + ABS(TOTAL(line.credit) - je.total_credit) ${DIFFERS}`,
  'accounts whose balance differs from their lines': `
    SELECT account.code, account.balance, debit, credit
    FROM accounts account LEFT JOIN (
      SELECT account_id, TOTAL(debit) AS debit, TOTAL(credit) AS credit
      FROM journal_lines line JOIN journal_entries je ON je.id = line.entry_id WHERE ${AFFECTS_BALANCES} GROUP BY account_id
    ) moved ON moved.account_id = account.id
    WHERE account.company_id = ? AND ABS(account.balance - IFNULL(debit - credit, 0)
      * CASE WHEN account.type IN ('ASSET', 'EXPENSE') THEN 1 ELSE -1 END) ${DIFFERS}`,
  'rows of account_days that differ from the journal lines of their day': `
    SELECT account.code, moved.* FROM (
      SELECT account_id, year, day, TOTAL(debit) AS debit, TOTAL(debit_of_lines) AS debit_of_lines,
        TOTAL(credit) AS credit, TOTAL(credit_of_lines) AS credit_of_lines
      FROM (
        SELECT account_id, fiscal_year_id AS year, day, debit - LAG(debit, 1, 0) OVER series AS debit,
          credit - LAG(credit, 1, 0) OVER series AS credit, 0 AS debit_of_lines, 0 AS credit_of_lines
        FROM account_days WINDOW series AS (PARTITION BY account_id, fiscal_year_id, reference_type ORDER BY day)
        UNION ALL
        SELECT account_id, COALESCE(fiscal_year_id, ''), date, 0, 0, debit, credit
        FROM journal_lines line JOIN journal_entries je ON je.id = line.entry_id WHERE ${AFFECTS_BALANCES}
      ) GROUP BY account_id, year, day
    ) moved JOIN accounts account ON account.id = account_id
    WHERE account.company_id = ?
      AND ABS(debit - debit_of_lines) + ABS(credit - credit_of_lines) ${DIFFERS}`,
  'rows of account_days with a wrong is_latest': `
    SELECT * FROM (
      SELECT *, LEAD(day) OVER (PARTITION BY account_id, fiscal_year_id, reference_type ORDER BY day) IS NULL AS is_last
      FROM account_days)
    WHERE company_id = ? AND is_latest <> is_last`,
  'customers or suppliers whose balance differs from their account': `
    SELECT party.name, party.balance, account.balance AS account_balance
    FROM (${PARTY_BALANCES}) party
    JOIN accounts account ON account.id = party.account_id
    WHERE party.company_id = ? AND ABS(party.balance - account.balance) ${DIFFERS}`,
}

/**
 * Asserts that all stored balances agree with the journal lines: those of customers and suppliers, of
 * accounts, and of accounts by day.
 */
export function assertBooksAgree(after = 'this step', companyId = COMPANY): void {
  assertKindsAreKnown(companyId)
  assertPartiesAreKnown()
  for (const [what, query] of Object.entries(LEDGER_INCONSISTENCIES)) {
    const found = db.all(query, companyId)
    assert.deepEqual(found, [], `After ${after} there are ${what}.`)
  }
}

/** Asserts that the stored quantities of products and warehouses equal the sum of their stock moves. */
export function assertStockAgrees(after = 'this step', companyId = COMPANY): void {
  assertKindsAreKnown(companyId)
  const moves = readMoves(companyId)
  const ofProducts = db.all<StoredQuantity>(
    'SELECT id, stock_quantity AS quantity FROM products WHERE company_id = ?',
    companyId,
  )
  assertStoredQuantities(
    ofProducts,
    foldStock(moves),
    `After ${after} quantities of products differ from their moves.`,
  )
  for (const { id: warehouseId } of db.all<StoredQuantity>(
    'SELECT id FROM warehouses WHERE company_id = ?',
    companyId,
  )) {
    const inWarehouse = db.all<StoredQuantity>(
      'SELECT product_id AS id, quantity FROM warehouse_stock WHERE warehouse_id = ?',
      warehouseId,
    )
    const message = `After ${after} quantities in warehouse ${warehouseId} differ from its moves.`
    assertStoredQuantities(inWarehouse, foldStock(moves, { warehouseId }), message)
  }
}

/** The states of advances that have been paid out. */
const DISBURSED_STATES = "('DISBURSED', 'PARTIALLY_REPAID', 'SETTLED')"

/** Queries whose results must be empty, provided that only payroll has posted to its accounts. */
const PAYROLL_INCONSISTENCIES = {
  'advances that differ from their instalments or from their last transaction': `
    SELECT advance.code, status, disbursed_amount, remaining_balance, paid, owed, last_balance
    FROM employee_advances advance
    JOIN (SELECT advance_id, SUM(paid_amount) AS paid, SUM(remaining_amount) AS owed
      FROM employee_advance_installments GROUP BY advance_id) plan ON plan.advance_id = advance.id
    JOIN (SELECT advance_id, balance_after AS last_balance, MAX(rowid)
      FROM employee_advance_transactions GROUP BY advance_id) book ON book.advance_id = advance.id
    WHERE company_id = ? AND (ABS(remaining_balance - owed) ${DIFFERS}
      OR (status <> 'REJECTED' AND ABS(remaining_balance - last_balance) ${DIFFERS})
      OR (status IN ${DISBURSED_STATES} AND ABS(disbursed_amount - paid - remaining_balance) ${DIFFERS}))`,
  'advance accounts whose balance differs from what employees still owe': `
    SELECT account.code, balance, lent, kept_back FROM accounts account
    JOIN (SELECT company_id AS lender, SUM(IIF(status IN ${DISBURSED_STATES}, disbursed_amount, 0)) AS lent
      FROM employee_advances GROUP BY company_id) ON lender = account.company_id
    LEFT JOIN (SELECT company_id AS payer, SUM(advance_deductions) AS kept_back
      FROM payroll_records WHERE status = 'POSTED' GROUP BY company_id) ON payer = account.company_id
    WHERE account.company_id = ? AND account.code = '125001'
      AND ABS(balance - lent + IFNULL(kept_back, 0)) ${DIFFERS}`,
  'employees whose account differs from their unpaid salary': `
    SELECT employee.name, account.balance, earned, paid FROM employees employee
    JOIN accounts account ON account.id = employee.account_id
    LEFT JOIN (SELECT employee_id, SUM(net_salary) AS earned, SUM(settled_amount) AS paid
      FROM payroll_records WHERE status = 'POSTED' GROUP BY employee_id) ON employee_id = employee.id
    WHERE employee.company_id = ? AND ABS(account.balance - IFNULL(earned - paid, 0)) ${DIFFERS}`,
  'payroll records whose deductions differ from the transactions of the advances': `
    SELECT record.id, advance_deductions, deducted FROM payroll_records record
    LEFT JOIN (SELECT payroll_record_id, SUM(amount) AS deducted FROM employee_advance_transactions
      WHERE transaction_type = 'PAYROLL_DEDUCTION' GROUP BY payroll_record_id) ON payroll_record_id = record.id
    WHERE company_id = ? AND status = 'POSTED' AND ABS(advance_deductions - IFNULL(deducted, 0)) ${DIFFERS}`,
}

/**
 * Asserts that payroll records, advances and the ledger agree on what employees have earned, received and
 * owe.
 */
export function assertPayAgrees(after = 'this step', companyId = COMPANY): void {
  for (const [what, query] of Object.entries(PAYROLL_INCONSISTENCIES)) {
    const found = db.all(query, companyId)
    assert.deepEqual(found, [], `After ${after} there are ${what}.`)
  }
}

/**
 * Each document type needs a registered kind and an Arabic label: users would see its code, and could reverse
 * its entries in the journal.
 */
function assertKindsAreKnown(companyId: string): void {
  for (const [table, kindOf] of [
    ['journal_entries', kindOfEntry],
    ['stock_moves', kindOfMove],
  ] as const) {
    const written = db.all<{ type: string }>(
      `SELECT DISTINCT reference_type AS type FROM ${table} WHERE company_id = ?`,
      companyId,
    )
    const unknown = written.filter(({ type }) => !kindOf(type) || !REFERENCE_TYPE_LABELS_AR[type])
    assert.deepEqual(unknown, [], `Some ${table} have a type without a registered kind or label.`)
  }
}

let tablesWithBalance: readonly { name: string }[] | undefined

/**
 * Every table with an account and a balance must be listed in `PARTIES`, which keeps such balances up to
 * date.
 */
function assertPartiesAreKnown(): void {
  // The schema stays the same during a test file, and this query is slow.
  tablesWithBalance ??= db.all<{ name: string }>(
    `SELECT name FROM sqlite_schema WHERE type = 'table' AND 2 =
       (SELECT COUNT(*) FROM pragma_table_info(sqlite_schema.name) AS column WHERE column.name IN ('balance', 'account_id'))
     ORDER BY name`,
  )
  assert.deepEqual(
    tablesWithBalance.map(({ name }) => name),
    PARTIES.map(({ table }) => table).sort(),
  )
}

interface StoredQuantity {
  id: string
  quantity: number
}

function assertStoredQuantities(
  stored: readonly StoredQuantity[],
  computed: ReadonlyMap<string, number>,
  message: string,
): void {
  const storedById = new Map(stored.map(({ id, quantity }) => [id, round(quantity, 4)]))
  const ids = new Set([...storedById.keys(), ...computed.keys()])
  const quantities = (of: ReadonlyMap<string, number>) => [...ids].map((id) => [id, of.get(id) ?? 0])
  assert.deepEqual(quantities(storedById), quantities(computed), message)
}
