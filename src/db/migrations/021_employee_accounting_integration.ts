/*
 * Gives employees an account in the employees group of their company's chart. The column and the
 * table of deleted codes are ensured first, then the reserved codes are blocked, so that numbering
 * can avoid them. An existing link is kept and its account moved into the group; otherwise a free
 * account with the employee's name is taken or a new one opened.
 */
import type { Connection } from '../connection.ts'
import { ensureColumns, ensureIndexes, ensureTable } from '../schema.ts'
import {
  addBelow,
  blockCodes,
  type ChartAccount,
  CURRENT_LIABILITY,
  codeSeries,
  companyIds,
  DELETED_CODES,
  ensureAccount,
  ensurePlaced,
  isAtOrAbove,
  linkedAccount,
  moveBelow,
  type NewAccount,
  POSTING,
  setKind,
} from './chart.ts'
import { CURRENT_LIABILITIES } from './partners.ts'
import type { Migration } from './registry.ts'

interface Employee {
  id: string
  name: string | null
  first_name: string | null
  last_name: string | null
  account_id: string | null
}

const EMPLOYEES: NewAccount = {
  ...CURRENT_LIABILITIES,
  code: '235',
  name_ar: 'الموظفين',
  name_en: 'Employees',
  parent: '23',
}

/**
 * These codes are blocked in each company, including those skipped further down.
 */
const RESERVED = ['235000', '235001', '235002', '235003']

export const v21: Migration = {
  version: 21,
  name: '021_employee_accounting_integration',
  description: 'Every employee has an account in the group of employees',
  up(connection) {
    ensureColumns(connection, 'employees', {
      account_id: 'TEXT REFERENCES accounts(id) ON DELETE SET NULL',
    })
    ensureIndexes(connection, { name: 'employees', indexes: ['idx_employees_account (account_id)'] })
    ensureTable(connection, DELETED_CODES)

    for (const companyId of companyIds(connection)) {
      blockCodes(connection, companyId, ...RESERVED)
      // The order by creation, then id, makes the numbering of new accounts repeatable.
      const employees = connection.all<Employee>(
        `SELECT id, name, first_name, last_name, account_id FROM employees WHERE company_id = ?
         ORDER BY created_at, id`,
        companyId,
      )
      const hasAccounts = connection.get('SELECT 1 FROM accounts WHERE company_id = ?', companyId)
      // A company with neither accounts nor employees gets no chart started here, while one with
      // employees gets the groups even if it has no accounts yet.
      if (!hasAccounts && employees.length === 0) continue

      ensureAccount(connection, companyId, CURRENT_LIABILITIES)
      assignAccounts(connection, ensurePlaced(connection, companyId, EMPLOYEES), employees)
    }
  },
}

function assignAccounts(connection: Connection, group: ChartAccount, employees: readonly Employee[]): void {
  // With the prefix 235, three digits and a start at 4, numbering begins at 235004, just after the
  // reserved codes.
  const nextCode = codeSeries(connection, group.company_id, {
    prefix: group.code,
    digits: 3,
    first: 4,
    skipDeleted: true,
  })
  for (const employee of employees) {
    const linked = linkedAccount(connection, group.company_id, employee.account_id)
    // A link to the group itself or to an account above it is not kept: moving that account below
    // the group would create a cycle, and setting it to posting would spoil a group.
    if (linked && !isAtOrAbove(connection, linked.id, group.id)) {
      moveBelow(connection, linked.id, group)
      setKind(connection, linked.id, POSTING)
      continue
    }
    const name = nameOf(employee)
    // The search runs again for each employee and sees the links written so far. Of two employees
    // with the same name, the first takes an existing free account and the second gets a new one.
    const account =
      freeAccount(connection, group, name) ??
      addBelow(connection, group, { code: nextCode(), name_ar: name, name_en: name, ...CURRENT_LIABILITY })
    connection.run('UPDATE employees SET account_id = ? WHERE id = ?', account.id, employee.id)
  }
}

function nameOf({ name, first_name, last_name }: Employee): string {
  // The full name wins if it is not blank; otherwise first and last name are joined. A blank name
  // with first name "Ali " and no last name gives "Ali", and with no parts at all the generic word
  // for employee is used.
  const parts = name?.trim() ? [name] : [first_name, last_name]
  return (
    parts
      .map((part) => part?.trim())
      .filter(Boolean)
      .join(' ') || 'موظف'
  )
}

/** An account with this name that is not linked to an employee yet. */
function freeAccount(connection: Connection, group: ChartAccount, name: string): ChartAccount | undefined {
  // The oldest free account comes first.
  return connection.get(
    `SELECT * FROM accounts WHERE parent_id = ? AND name_ar = ?
       AND NOT EXISTS (SELECT 1 FROM employees WHERE account_id = accounts.id) ORDER BY rowid`,
    group.id,
    name,
  )
}
