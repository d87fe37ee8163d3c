/*
 * Tests migrations by running them again on a database that already has the current schema. A test
 * removes or prepares the rows that a migration works on, calls migrate, and compares the
 * resulting tables with expected values. The roles, users and companies that the tests build on
 * come from the shared company fixture. Many cases are tables of input and expected output, where
 * the position of a case fixes the id or time of its row, so reordering cases can change what is
 * tested.
 */
import assert from 'node:assert/strict'
import { beforeEach, describe, it } from 'node:test'
import { ADMIN, CLERK, COMPANY, OTHER_ADMIN, OTHER_COMPANY } from '../../../tests/company.ts'
import { db } from '../connections.ts'
import { insertRow } from '../rows.ts'
import { MIGRATIONS } from './registry.ts'

/** Runs a migration again on a current database, from which the test has removed its results. */
function migrate(version: number): void {
  // For an unknown version this is undefined and nothing runs, so a wrong number shows up only
  // through the assertions that follow.
  const migration = MIGRATIONS.find((one) => one.version === version)
  db.transaction(() => migration?.up(db.getDatabase()))
}

/**
 * The values of the first selected column, in the order of the rows.
 */
const column = (sql: string) => db.all(sql).map((row) => Object.values(row)[0])

/**
 * Takes in the SQL of tables and indexes as well as the rows, so an added column, a rebuilt index
 * or a changed value makes two results differ.
 */
function contents(): unknown {
  const schema = db.all<{ type: string; name: string }>('SELECT type, name, sql FROM sqlite_schema')
  const tables = schema.filter(({ type }) => type === 'table')
  return [schema, ...tables.map(({ name }) => db.all(`SELECT * FROM "${name}"`))]
}

it('running the migrations from 34 on a second time changes nothing', () => {
  const all = () => {
    for (const { version } of MIGRATIONS) if (version >= 34) migrate(version)
    return contents()
  }
  // The arguments are evaluated from left to right: the first result is taken before the second
  // run starts. Comparing two runs, not a run with the initial state, lets the first one still
  // change rows of the fixture.
  assert.deepEqual(all(), all())
})

describe('new permissions', () => {
  // Sorted by id, so the expected lists must be in that order too.
  const holders = (table: 'role' | 'user', key: string) =>
    column(`SELECT ${table}_id FROM ${table}_permissions WHERE permission_id = '${key}' ORDER BY 1`)

  // Without this, the permissions from the first run would still be there and the tests couldn't
  // tell what migrate added.
  beforeEach(() => db.exec("DELETE FROM permissions WHERE module IN ('manufacturing', 'hr')"))

  it('are granted to the given roles and their users', () => {
    const admin = 'role_company_admin'
    const manager = 'role_general_manager'
    // One permission stands for its migration. Version 45 differs from the others: the general
    // manager doesn't get the right to settle payrolls.
    const cases: [version: number, key: string, roles: string[]][] = [
      [40, 'manufacturing.bom.print_list', [admin, manager, 'role_production']],
      [42, 'hr.employee.print', [admin, manager, 'role_hr']],
      [43, 'hr.shift.view', [admin, manager, 'role_hr']],
      [44, 'hr.advance.approve', [admin, manager, 'role_hr']],
      [45, 'hr.payroll.settle', [admin, 'role_hr']],
    ]
    for (const [version, key, roles] of cases) {
      migrate(version)
      assert.deepEqual(holders('role', key), roles, key)
      // The clerk is missing because his role is none of those listed.
      assert.deepEqual(holders('user', key), [OTHER_ADMIN, ADMIN], key)
    }
    // Compares the entire row, since name and description are built from the parts of the key: the
    // name in capitals, the description with "BOM list" instead of the raw action.
    assert.deepEqual(db.get("SELECT * FROM permissions WHERE id = 'manufacturing.bom.print_list'"), {
      id: 'manufacturing.bom.print_list',
      module: 'manufacturing',
      resource: 'bom',
      action: 'print_list',
      name: 'PRINT_LIST BOM in MANUFACTURING',
      description: 'Grants permission to print BOM list within manufacturing',
    })
    // In GLOB a question mark stands for exactly one character and the underscore for itself.
    // DISTINCT gives the single value 1 only if there are rows and all their ids fit.
    assert.deepEqual(column("SELECT DISTINCT id GLOB 'up_????????????' FROM user_permissions"), [1])
  })

  it('are also granted to users of other roles that have them, and existing ones keep their name', () => {
    const key = 'manufacturing.bom.print'
    insertRow('permissions', { id: key, module: 'manufacturing', name: 'طباعة' })
    // The migration doesn't list this role. As it already has the permission, its user, the clerk,
    // must get it too.
    insertRow('role_permissions', { id: 'own', role_id: 'role_sales', permission_id: key })
    migrate(40)
    assert.deepEqual(column(`SELECT name FROM permissions WHERE id = '${key}'`), ['طباعة'])
    assert.deepEqual(holders('user', key), [OTHER_ADMIN, ADMIN, CLERK])
  })

  it('are granted to the administrator role by its name if it has another id', () => {
    db.exec("UPDATE roles SET name = 'Company Admin' WHERE id = 'role_sales'")
    migrate(45)
    // While a role with the standard id exists, it gets the permission, and the one that merely
    // has the name gets nothing.
    assert.deepEqual(holders('role', 'hr.payroll.settle'), ['role_company_admin', 'role_hr'])
    // Now only the name is left to find the administrator by. The grants from the first run must
    // go along with the deleted rows, or the old role would still be in the list.
    db.exec("DELETE FROM permissions WHERE module = 'hr'; DELETE FROM roles WHERE id = 'role_company_admin'")
    migrate(45)
    assert.deepEqual(holders('role', 'hr.payroll.settle'), ['role_hr', 'role_sales'])
  })
})

describe('migration 46: accounts of employees', () => {
  // Codes before and after are listed by account, not by code. In the third case 235000, 235002
  // and 2350041 become 235001, 235002 and 235003, so the middle account keeps its code.
  const cases: [name: string, before: string[], after: string[]][] = [
    ['are renumbered from 235001', ['235', '235004', '235005'], ['235', '235001', '235002']],
    [
      'are left unchanged if the first code is taken',
      ['235', '235001', '235005'],
      ['235', '235001', '235005'],
    ],
    [
      'are all renumbered if several codes are too high',
      ['235000', '235002', '2350041'],
      ['235001', '235002', '235003'],
    ],
    ['with the same code get different ones', ['235', '235004', '235004'], ['235', '235001', '235002']],
    ['may be missing', ['235', '2360001'], ['235', '2360001']],
  ]
  for (const [name, before, after] of cases)
    it(name, () => {
      // Two codes start out as deleted. Each case expects 235002 to be released, even if no
      // account ends up with it, and 235004 to stay on the list.
      db.exec(`DELETE FROM accounts; DELETE FROM deleted_account_codes;
        INSERT INTO deleted_account_codes (company_id, code) VALUES ('${COMPANY}', '235002'), ('${COMPANY}', '235004')`)
      // The index sets both id and creation date, so accounts listed earlier are older and the
      // query by id returns them in the same order.
      for (const [index, code] of before.entries())
        insertRow('accounts', {
          id: `a${index}`,
          company_id: COMPANY,
          code,
          created_at: `2026-01-0${index + 1}`,
        })
      migrate(46)
      assert.deepEqual(column('SELECT code FROM accounts ORDER BY id'), after)
      // Account 235 must become a group if it exists, and must not be created if it doesn't.
      assert.deepEqual(
        db.all("SELECT is_parent, is_posting FROM accounts WHERE code = '235'"),
        before.includes('235') ? [{ is_parent: 1, is_posting: 0 }] : [],
      )
      assert.deepEqual(column('SELECT code FROM deleted_account_codes'), ['235004'])
    })
})

describe('existing rows', () => {
  it('of bills, sessions and production orders get values in new columns', () => {
    // The blank unit of b1 counts as missing, while b2 has a real one. Of the orders, o1 has costs
    // but no actual total, o2 already has an actual total, and o3 has no total cost.
    db.exec(`INSERT INTO boms (id, company_id, output_unit) VALUES ('b1', '${COMPANY}', ' '), ('b2', '${COMPANY}', 'piece');
      INSERT INTO sessions (id, user_id, token, created_at) VALUES ('s', '${ADMIN}', 't', '2026-01-02 03:04:05');
      INSERT INTO production_orders (id, company_id, total_cost, labor_cost, total_actual_cost) VALUES
        ('o1', '${COMPANY}', 1500, 300, 0), ('o2', '${COMPANY}', 1500, 300, 1400), ('o3', '${COMPANY}', 0, 300, 0)`)
    for (const version of [41, 60, 63]) migrate(version)
    assert.deepEqual(column('SELECT output_unit FROM boms'), ['kg', 'piece'])
    assert.deepEqual(column("SELECT last_active_at FROM sessions WHERE id = 's'"), ['2026-01-02 03:04:05'])
    // For o1 the labor of 300 and the total of 1500 are copied to the actual costs. The actual
    // total of 1400 protects o2 from this, and the total of 0 excludes o3 although its labor cost
    // is 300.
    assert.deepEqual(
      db.all('SELECT actual_labor_cost AS labor, total_actual_cost AS total FROM production_orders'),
      [
        { labor: 300, total: 1500 },
        { labor: 0, total: 1400 },
        { labor: 0, total: 0 },
      ],
    )
  })
})

describe('migration 64: old rows of the audit log', () => {
  interface Noted {
    type: string
    id: string | null
    /**
     * A string is stored as it is, which allows broken JSON; objects are serialized first.
     */
    old?: object | string
    new?: object
    name?: string
    code?: string
  }

  function note(table: string, rows: readonly Noted[]): void {
    // Seconds start at 10 so that they have two digits for up to 50 rows, and sorting the times as
    // text keeps the order of the cases.
    for (const [index, row] of rows.entries())
      insertRow(table, {
        id: `n${index}`,
        action: 'UPDATE',
        entity_type: row.type,
        entity_id: row.id,
        old_values: typeof row.old === 'string' ? row.old : row.old && JSON.stringify(row.old),
        new_values: row.new && JSON.stringify(row.new),
        entity_name: row.name,
        business_code: row.code,
        created_at: `2026-01-01 00:00:${10 + index}`,
      })
  }
  // Ordered by time, which is the order in which note received the rows.
  const snapshots = (table: string) =>
    db
      .all<{ entity_name: string; business_code: string }>(`SELECT * FROM ${table} ORDER BY created_at`)
      .map((row) => [row.entity_name, row.business_code])

  // Rows already in the logs would otherwise appear among the snapshots.
  beforeEach(() => db.exec('DELETE FROM audit_logs; DELETE FROM superadmin_audit_logs'))

  it('get the name and code of the record, or those in their values, or those in an earlier row', () => {
    const company_id = COMPANY
    insertRow('customers', { id: 'c', company_id, code: 'CUST-0001', name: 'مؤسسة النور' })
    // The empty SKU must be passed over, which makes the barcode 622 the expected code.
    insertRow('products', { id: 'p', company_id, sku: '', barcode: '622', name: 'سكر' })
    insertRow('fiscal_years', { id: 'f', company_id, name: 'سنة 2026' })
    // A period has no name here, so its number alone is expected, as the text "3".
    insertRow('accounting_periods', { id: 'ap', company_id, fiscal_year_id: 'f', period_number: 3 })
    insertRow('sales_invoices', { id: 'i', company_id, invoice_number: 'INV-7' })
    insertRow('journal_entries', { id: 'j1', company_id, entry_number: 'JE-1', description: 'إيجار' })
    // Without a description, the entry number goes into the name instead.
    insertRow('journal_entries', { id: 'j2', company_id, entry_number: 'JE-2', description: '' })

    // Types are spelled in several ways and must still lead to the right table. The current record
    // wins over the logged name, but a code already in the row, OLD-1, is kept. The second row of
    // the deleted customer has cut-off JSON and takes name and code from the row before it. For
    // the BOM, the empty name yields to the title and the code 0 to the SKU 12. The id "-"
    // identifies no record, so the second such row doesn't inherit a name.
    const cases: [Noted, name: string | null, code: string | null][] = [
      [{ type: 'Customer', id: 'c', new: { name: 'اسم آخر' } }, 'مؤسسة النور', 'CUST-0001'],
      [{ type: 'customers', id: 'c', code: 'OLD-1' }, 'مؤسسة النور', 'OLD-1'],
      [{ type: 'PRODUCT', id: 'p' }, 'سكر', '622'],
      [{ type: 'accounting-period', id: 'ap' }, null, '3'],
      [{ type: 'SALES_INVOICE', id: 'i' }, 'فاتورة مبيعات (INV-7)', 'INV-7'],
      [{ type: 'JournalEntry', id: 'j1' }, 'قيد يومية: إيجار', 'JE-1'],
      [{ type: 'JournalEntry', id: 'j2' }, 'قيد يومية (JE-2)', 'JE-2'],
      [
        { type: 'Customer', id: 'gone', new: { name: 'عميل محذوف', code: 'CUST-0009' } },
        'عميل محذوف',
        'CUST-0009',
      ],
      [{ type: 'Customer', id: 'gone', old: '{"phone":"01' }, 'عميل محذوف', 'CUST-0009'],
      [{ type: 'BOM', id: 'x', old: { title: 'خلطة', name: '' }, new: { code: 0, sku: 12 } }, 'خلطة', '12'],
      [{ type: 'Setting', id: '-', new: { name: 'الإعدادات' } }, 'الإعدادات', null],
      [{ type: 'Setting', id: '-' }, null, null],
      [{ type: 'Setting', id: null, old: '[1]' }, null, null],
    ]
    note(
      'audit_logs',
      cases.map(([row]) => row),
    )
    migrate(64)
    assert.deepEqual(
      snapshots('audit_logs'),
      cases.map(([, name, code]) => [name, code]),
    )
  })

  it('of the back office get the names of companies and users', () => {
    // A logged companyName is preferred to name. Unlike in the other log, the second row of the
    // deleted company gets nothing from the first.
    const cases: [Noted, name: string | null, code: string | null][] = [
      [{ type: 'Company', id: OTHER_COMPANY }, 'مؤسسة الدلتا للمقاولات', 'delta'],
      [{ type: 'SUPER_ADMIN_USER', id: ADMIN }, 'سلمى عبد الرحمن', 'admin'],
      [{ type: 'Company', id: 'gone', old: { companyName: 'شركة محذوفة', name: 'x' } }, 'شركة محذوفة', null],
      [{ type: 'Company', id: 'gone' }, null, null],
    ]
    note(
      'superadmin_audit_logs',
      cases.map(([row]) => row),
    )
    migrate(64)
    assert.deepEqual(
      snapshots('superadmin_audit_logs'),
      cases.map(([, name, code]) => [name, code]),
    )
  })

  it('stay unchanged after one of them causes an error', (test) => {
    // Keeps the expected warning off the console and records it for the last assertion; the test
    // context restores the method at the end.
    const warn = test.mock.method(console, 'warn', () => {})
    note('audit_logs', [
      { type: 'Setting', id: null, new: { name: 'الأول' } },
      { type: 'Shift', id: 's' },
    ])
    // The lookup for the second row, of type Shift, now fails because its table is missing.
    db.exec('ALTER TABLE work_shifts RENAME TO hidden')
    migrate(64)
    // Later tests need the table under its own name.
    db.exec('ALTER TABLE hidden RENAME TO work_shifts')
    // The first row keeps the name it got before the error. As migrate didn't throw, the
    // transaction was committed and not rolled back.
    assert.deepEqual(snapshots('audit_logs'), [
      ['الأول', null],
      [null, null],
    ])
    assert.equal(warn.mock.calls[0]?.arguments[0], '[Migration 064] Warning during audit_logs backfill:')
  })
})

it('migration 90 subtracts returns on account from the open amount of invoices', () => {
  const company_id = COMPANY
  insertRow('accounts', { id: 'till', company_id, code: '121900', name_ar: 'الخزينة', type: 'ASSET' })
  // A return that refers to this payment was refunded in money, so it must not reduce the invoice
  // as well.
  insertRow('erp_payments', {
    id: 'refund',
    company_id,
    voucher_number: 'PAY-1',
    type: 'SUPPLIER_PAYMENT',
    party_name: '',
    account_id: 'till',
    amount: 30,
  })
  // Invoices are for 100. In "part", 100 - 30.1 leaves 69.9. In "rest", 60 was paid and the return
  // of 40 covers what is left, which makes the invoice PAID; in "whole" nothing was paid, so it
  // stays POSTED at 0. Refunded and cancelled returns leave the full 100 open.
  const cases: [id: string, paid: number, returned: object, expected: [remaining: number, status: string]][] =
    [
      ['whole', 0, { total_amount: 100 }, [0, 'POSTED']],
      ['part', 0, { total_amount: 30.1 }, [69.9, 'POSTED']],
      ['rest', 60, { total_amount: 40 }, [0, 'PAID']],
      ['refunded', 0, { total_amount: 30, payment_voucher_id: 'refund' }, [100, 'POSTED']],
      ['cancelled', 0, { total_amount: 100, status: 'CANCELLED' }, [100, 'POSTED']],
    ]
  for (const side of ['sales', 'purchase']) {
    for (const [id, paid_amount, returned] of cases) {
      // The open amount before the migration takes account of payments but not of the return.
      insertRow(`${side}_invoices`, {
        id,
        company_id,
        invoice_number: `N-${id}`,
        status: 'POSTED',
        total_amount: 100,
        paid_amount,
        remaining_amount: 100 - paid_amount,
      })
      // Values of the case are spread last, so "cancelled" overrides the status POSTED given here.
      insertRow(`${side}_returns`, {
        id,
        company_id,
        return_number: id,
        return_date: '2026-03-01',
        status: 'POSTED',
        // Some old returns refer to the invoice by its number.
        original_invoice_id: id === 'part' ? 'N-part' : id,
        original_invoice_number: `N-${id}`,
        ...returned,
      })
    }
  }
  migrate(90)
  // Invoices and returns share their ids, which keeps other invoices out of the result, and rowid
  // gives the order of insertion.
  for (const side of ['sales', 'purchase'])
    assert.deepEqual(
      db.all(
        `SELECT id, remaining_amount AS remaining, status FROM ${side}_invoices WHERE id IN (SELECT id FROM ${side}_returns) ORDER BY rowid`,
      ),
      cases.map(([id, , , [remaining, status]]) => ({ id, remaining, status })),
    )
})
