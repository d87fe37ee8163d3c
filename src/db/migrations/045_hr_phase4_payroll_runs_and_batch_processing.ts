import type { Connection } from '../connection.ts'
import {
  AMOUNT,
  COMPANY,
  type Columns,
  ensureColumns,
  ensureIndexes,
  ensureTable,
  NOW,
  type Table,
} from '../schema.ts'
import { ADMINISTRATOR, addRights, HR } from './rights.ts'
import { withFailureLog } from './withFailureLog.ts'

const TO_USER = 'TEXT REFERENCES users(id) ON DELETE SET NULL'
const TO_ENTRY = 'TEXT REFERENCES journal_entries(id) ON DELETE SET NULL'

/** A monthly payroll run, for the whole company or one department. */
const RUNS: Table = {
  name: 'payroll_runs',
  columns: `id TEXT PRIMARY KEY,
    ${COMPANY},
    code TEXT NOT NULL,
    title TEXT NOT NULL,
    pay_period_start TEXT NOT NULL,
    pay_period_end TEXT NOT NULL,
    payroll_month INTEGER NOT NULL,
    payroll_year INTEGER NOT NULL,
    pay_frequency TEXT NOT NULL DEFAULT 'MONTHLY',
    department_id TEXT REFERENCES departments(id) ON DELETE SET NULL,
    payment_date TEXT,
    status TEXT NOT NULL DEFAULT 'DRAFT',
    total_basic_salary ${AMOUNT},
    total_allowances ${AMOUNT},
    total_bonuses ${AMOUNT},
    total_overtime_pay ${AMOUNT},
    total_gross_earnings ${AMOUNT},
    total_advance_deductions ${AMOUNT},
    total_other_deductions ${AMOUNT},
    total_absence_deductions ${AMOUNT},
    total_lateness_deductions ${AMOUNT},
    total_deductions ${AMOUNT},
    total_net_payable ${AMOUNT},
    total_employer_contributions ${AMOUNT},
    total_employer_cost ${AMOUNT},
    total_settled_amount ${AMOUNT},
    employees_count INTEGER NOT NULL DEFAULT 0,
    has_exceptions INTEGER NOT NULL DEFAULT 0,
    validation_notes TEXT,
    journal_entry_id ${TO_ENTRY},
    settlement_journal_entry_id ${TO_ENTRY},
    approved_by ${TO_USER},
    approved_by_name TEXT,
    approved_at TEXT,
    posted_by ${TO_USER},
    posted_by_name TEXT,
    posted_at TEXT,
    settled_by ${TO_USER},
    settled_by_name TEXT,
    settled_at TEXT,
    reversed_by ${TO_USER},
    reversed_by_name TEXT,
    reversed_at TEXT,
    reversal_reason TEXT,
    notes TEXT,
    created_by ${TO_USER},
    created_at ${NOW},
    updated_at ${NOW}`,
  indexes: [
    'idx_payroll_runs_period (company_id, payroll_year, payroll_month, status)',
    'idx_payroll_runs_code (company_id, code)',
  ],
}

const RECORD_COLUMNS: Columns = {
  payroll_run_id: 'TEXT REFERENCES payroll_runs(id) ON DELETE CASCADE',
  bonuses: AMOUNT,
  overtime_hours: AMOUNT,
  overtime_pay: AMOUNT,
  gross_salary: AMOUNT,
  advance_deductions: AMOUNT,
  other_deductions: AMOUNT,
  absence_deductions: AMOUNT,
  lateness_deductions: AMOUNT,
  employer_contributions: AMOUNT,
  total_employer_cost: AMOUNT,
  payment_method: "TEXT DEFAULT 'BANK'",
  treasury_account_id: 'TEXT REFERENCES accounts(id) ON DELETE SET NULL',
  is_settled: 'INTEGER NOT NULL DEFAULT 0',
  settled_amount: AMOUNT,
  settled_at: 'TEXT',
  has_exceptions: 'INTEGER NOT NULL DEFAULT 0',
  exception_notes: 'TEXT',
  is_adjusted: 'INTEGER NOT NULL DEFAULT 0',
  adjustment_amount: AMOUNT,
  adjustment_reason: 'TEXT',
  adjusted_by: 'TEXT',
  notes: 'TEXT',
  breakdown_json: 'TEXT',
}

/** Manual changes of calculated payroll lines. */
const ADJUSTMENTS: Table = {
  name: 'payroll_adjustments',
  columns: `id TEXT PRIMARY KEY,
    ${COMPANY},
    payroll_run_id TEXT NOT NULL REFERENCES payroll_runs(id) ON DELETE CASCADE,
    payroll_record_id TEXT NOT NULL REFERENCES payroll_records(id) ON DELETE CASCADE,
    employee_id TEXT NOT NULL REFERENCES employees(id) ON DELETE CASCADE,
    adjustment_type TEXT NOT NULL,
    amount REAL NOT NULL,
    reason TEXT NOT NULL,
    authorized_by ${TO_USER},
    authorized_by_name TEXT,
    created_at ${NOW}`,
  indexes: [
    'idx_payroll_adj_run (company_id, payroll_run_id)',
    'idx_payroll_adj_record (company_id, payroll_record_id)',
  ],
}

export const v45 = withFailureLog({
  version: 45,
  name: '045_hr_phase4_payroll_runs_and_batch_processing',
  description: 'Monthly payroll runs with their lines, and adjustments of these lines',
  up(connection) {
    ensureTable(connection, RUNS)
    ensureColumns(connection, 'payroll_records', RECORD_COLUMNS)
    ensureIndexes(connection, {
      name: 'payroll_records',
      indexes: [
        'idx_payroll_records_run (company_id, payroll_run_id)',
        'idx_payroll_records_emp_period (company_id, employee_id, year, month)',
      ],
    })
    ensureTable(connection, ADJUSTMENTS)
    addRights(
      connection,
      {
        'hr.payroll.settle': 'صرف وسداد مسيرات الرواتب للموظفين',
        'hr.payroll.reverse': 'عكس وإلغاء قيود مسيرات الرواتب المرحلة',
      },
      [
        ...systemRole(connection, ADMINISTRATOR, 'Company Admin'),
        ...systemRole(connection, HR, 'HR Specialist'),
      ],
    )
  },
})

/** Old files may have the role under another id, so it is also found by name. */
function systemRole(connection: Connection, id: string, name: string): string[] {
  const sql = 'SELECT id FROM roles WHERE id = ? OR name = ? ORDER BY id <> ? LIMIT 1'
  return connection.all<{ id: string }>(sql, id, name, id).map((role) => role.id)
}
