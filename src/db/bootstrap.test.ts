import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, beforeEach, describe, it } from 'node:test'
import type { Migration } from './migrations/registry.ts'

const home = mkdtempSync(join(tmpdir(), 'qorvelium-bootstrap-'))
process.env.QORVELIUM_HOME = home
delete process.env.QORVELIUM_DATA_DIR
const { initDatabase } = await import('./bootstrap.ts')
const { isDiskFull } = await import('./files.ts')
const { fillUserNames } = await import('./backfills.ts')
const { centralDb, db } = await import('./connections.ts')
const { MIGRATIONS } = await import('./migrations/registry.ts')
const { ensureRolesAndPermissions } = await import('./permissions.ts')

let count = 0
beforeEach(() => {
  process.env.QORVELIUM_SUPERADMIN_EMAIL = 'platform@example.com'
  process.env.QORVELIUM_SUPERADMIN_PASSWORD = 'Secret-1'
  db.switchPath(join(home, `${++count}.db`))
})
after(() => {
  db.close()
  rmSync(home, { recursive: true, force: true })
})

const column = (sql: string) => db.all(sql).map((row) => Object.values(row)[0])

/** The whole schema and all rows. */
function contents(): Record<string, unknown> {
  const tables = db.all<{ name: string; sql: string }>(
    "SELECT name, sql FROM sqlite_schema WHERE sql <> '' ORDER BY name",
  )
  const rows = tables.filter(({ sql }) => sql.startsWith('CREATE TABLE'))
  return { tables, ...Object.fromEntries(rows.map(({ name }) => [name, db.all(`SELECT * FROM ${name}`)])) }
}

/** Adds companies `a` and `b`, and users in order of age. */
function addUsers(
  ...users: [id: string, company: string | null, values?: Record<string, string | number>][]
) {
  db.exec("INSERT OR IGNORE INTO companies (id, name) VALUES ('a', 'A'), ('b', 'B')")
  for (const [index, [id, company, values = {}]] of users.entries()) {
    const row = { id, company_id: company, created_at: `2026-01-0${index + 1}`, ...values }
    const placeholders = Object.keys(row).map(() => '?')
    db.run(`INSERT INTO users (${Object.keys(row)}) VALUES (${placeholders})`, ...Object.values(row))
  }
}

describe('a new database', () => {
  it('gets the schema, the system roles and the primary administrator, and a second start changes nothing', () => {
    initDatabase()
    const admin = db.get('SELECT * FROM users')
    assert.deepEqual(
      [admin?.id, admin?.company_id, admin?.username, admin?.email, admin?.is_primary_super_admin],
      ['user_superadmin', null, 'superadmin', 'platform@example.com', 1],
    )
    assert.equal(db.get("SELECT 1 FROM permissions WHERE id = 'company.settings'") !== undefined, true)
    const grants = db.all<{ role_id: string; granted: number }>(
      `SELECT role_id, COUNT(*) AS granted FROM role_permissions
       WHERE role_id IN ('role_company_admin', 'role_general_manager', 'role_hr') GROUP BY role_id`,
    )
    const all = column('SELECT COUNT(*) FROM permissions')[0] as number
    const hr = column("SELECT COUNT(*) FROM permissions WHERE module = 'hr'")[0] as number
    assert.deepEqual(
      grants.map(({ granted }) => granted),
      [all, all - 4, hr],
    )

    const before = contents()
    db.close()
    initDatabase()
    assert.deepEqual(contents(), before)
  })

  it('has the foreign key from employees to shifts, although the table of shifts is created later', () => {
    initDatabase()
    addUsers()
    db.exec(`INSERT INTO work_shifts (id, company_id, code, name) VALUES ('day', 'a', 'SHF-001', 'نهاري');
      INSERT INTO employees (id, company_id, code, shift_id) VALUES ('e', 'a', 'EMP-0001', 'day');
      DELETE FROM work_shifts`)
    assert.deepEqual(column('SELECT shift_id FROM employees'), [null])
  })
})

describe('the database of an old version', () => {
  /** Tables as early versions created them, with typical data. */
  const OLD = `
    CREATE TABLE companies (id TEXT PRIMARY KEY, name TEXT);
    CREATE TABLE users (id TEXT PRIMARY KEY, company_id TEXT, name TEXT, email TEXT, password_hash TEXT,
      status TEXT, is_super_admin INTEGER, created_at TEXT);
    CREATE TABLE accounts (id TEXT PRIMARY KEY, company_id TEXT, code TEXT, name_ar TEXT, balance REAL);
    CREATE TABLE role_permissions (id TEXT PRIMARY KEY, role_id TEXT, permission_id TEXT);
    CREATE TABLE employees (id TEXT PRIMARY KEY, company_id TEXT, code TEXT, name TEXT);
    CREATE TABLE fiscal_years (id TEXT PRIMARY KEY, company_id TEXT, start_date TEXT, end_date TEXT,
      is_active INTEGER);
    CREATE TABLE sales_invoices (id TEXT PRIMARY KEY, company_id TEXT, invoice_number TEXT, invoice_date TEXT,
      customer_id TEXT);
    CREATE TABLE journal_entries (id TEXT PRIMARY KEY, company_id TEXT, entry_number TEXT, date TEXT,
      reference_id TEXT);
    CREATE TABLE stock_moves (id TEXT PRIMARY KEY, company_id TEXT, move_number TEXT, product_id TEXT,
      warehouse_id TEXT, reference_type TEXT, reference_id TEXT, created_at TEXT);
    INSERT INTO companies VALUES ('a', 'A');
    INSERT INTO users (id, company_id, email, status, created_at) VALUES
      ('u1', 'a', 'Info@one.example', 'ACTIVE', '2020'), ('u2', 'a', 'info@two.example', 'ACTIVE', '2021'),
      ('u3', 'a', 'nobody', 'ACTIVE', '2022'), ('u4', NULL, 'info@three.example', 'ACTIVE', '2023');
    INSERT INTO accounts VALUES ('x', 'a', '1010', 'الصندوق', 12.5), ('y', 'a', '1010', 'الصندوق', 0);
    INSERT INTO employees VALUES ('e1', 'a', 'EMP-1', 'سلمى'), ('e2', 'a', 'EMP-1', 'كريم');
    INSERT INTO role_permissions VALUES ('g1', 'r', 'p'), ('g2', 'r', 'p');
    INSERT INTO fiscal_years VALUES ('f25', 'a', '2025-01-01', '2025-12-31', 0),
      ('f26', 'a', '2025-07-01', '2026-06-30', 1), ('f27', 'a', '2025-09-01', '2026-12-31', 0);
    INSERT INTO sales_invoices VALUES ('i', 'a', 'INV-1', '2025-03-04', NULL);
    INSERT INTO journal_entries VALUES ('j', 'a', 'JE-1', '2025-08-09', NULL);
    INSERT INTO stock_moves (id, company_id, reference_type, reference_id, created_at) VALUES
      ('m1', 'a', 'SALES_INVOICE', 'i', '2026-01-01 08:00:00'), ('m2', 'a', 'OPENING', 'j', '2026-01-01 08:00:00'),
      ('m3', 'a', 'SALES_INVOICE', 'gone', '2026-08-01 08:00:00'), ('m4', 'a', NULL, NULL, '2030-01-01 08:00:00');`

  it('keeps its rows, gets missing columns, and has missing values filled in', () => {
    db.exec(OLD)
    initDatabase()
    assert.deepEqual(db.all('SELECT id, balance, is_posting FROM accounts'), [
      { id: 'x', balance: 12.5, is_posting: 1 },
      { id: 'y', balance: 0, is_posting: 1 },
    ])
    assert.deepEqual(column("SELECT username FROM users WHERE id LIKE 'u_'"), ['info', 'info2', null, 'info'])
    assert.deepEqual(column("SELECT id FROM role_permissions WHERE role_id = 'r'"), ['g1'])
    assert.deepEqual(
      db
        .all('SELECT move_date, fiscal_year_id FROM stock_moves ORDER BY id')
        .map((row) => Object.values(row)),
      [
        ['2025-03-04', 'f25'],
        ['2025-08-09', 'f26'],
        ['2026-08-01', 'f27'],
        ['2030-01-01', null],
      ],
    )
    db.exec("INSERT INTO departments (id, company_id, code, name) VALUES ('d', 'a', 'DEP-001', 'الإدارة')")

    const before = contents()
    initDatabase()
    assert.deepEqual(contents(), before)
  })

  it('keeps its daily stock if that cannot be recomputed, and has it recomputed at the next start', (test) => {
    test.mock.method(console, 'warn', () => {})
    const held = () => column('SELECT held_in_year FROM stock_days WHERE is_latest')
    const receive = (id: string, quantity: number) =>
      db.run(
        `INSERT INTO stock_moves (id, company_id, move_number, product_id, type, quantity, created_at)
         VALUES (?, 'a', ?, 'p', 'IN', ?, '2026-01-01 08:00:00')`,
        ...[id, id, quantity],
      )
    initDatabase()
    addUsers()
    db.exec("INSERT INTO products (id, company_id, sku, name) VALUES ('p', 'a', 'P-1', 'سكر')")
    receive('m1', 3)
    initDatabase()
    assert.deepEqual(held(), [3])

    receive('m2', 4)
    db.exec(`CREATE TRIGGER broken BEFORE INSERT ON stock_days BEGIN SELECT RAISE(ABORT, 'broken'); END`)
    initDatabase()
    assert.deepEqual(held(), [3])
    db.exec('DROP TRIGGER broken')
    initDatabase()
    assert.deepEqual(held(), [7])
  })

  it('gets its indexes as they are defined now', () => {
    initDatabase()
    const current = contents()
    db.exec(`DROP INDEX idx_journal_lines_entry; CREATE INDEX idx_journal_lines_entry ON journal_lines (entry_id);
      DROP INDEX idx_accounts_renamed; CREATE INDEX idx_accounts_renamed ON accounts (known_as)`)
    initDatabase()
    assert.deepEqual(contents(), current)
  })
})

describe('user names', () => {
  it('are derived from the name if there is no usable address, and are unique within the company', () => {
    initDatabase()
    addUsers(
      ['u1', 'a', { username: 'Mona_Ali' }],
      ['u2', 'a', { username: ' ', email: '@x', name: ' Mona Ali ' }],
      ['u3', 'b', { name: 'Mona Ali' }],
    )
    fillUserNames(db.getDatabase(), { orName: true })
    assert.deepEqual(column("SELECT username FROM users WHERE id LIKE 'u_'"), [
      'Mona_Ali',
      'mona_ali2',
      'mona_ali',
    ])
  })
})

it('a company with users gets a mail address if it has none, because they sign in with it', () => {
  initDatabase()
  addUsers(['u1', 'a'])
  db.run("UPDATE companies SET email = ' ', slug = 'nile' WHERE id = 'a'")
  initDatabase()
  assert.deepEqual(column('SELECT email FROM companies ORDER BY id'), ['nile@company.local', null])
})

describe('the primary administrator', () => {
  const status = () => db.all('SELECT id, is_primary_super_admin AS marked, status FROM users')

  it('is reactivated and keeps its password, and accounts with its user name or former address are not mistaken for it', () => {
    initDatabase()
    db.exec("UPDATE users SET email = 'moved@example.com'")
    addUsers(
      ['u1', 'a', { username: 'superadmin', email: 'platform@example.com' }],
      ['u2', null, { email: 'platform@example.com' }],
    )
    db.exec("UPDATE users SET status = 'SUSPENDED', is_primary_super_admin = 0")
    const hash = column('SELECT password_hash FROM users')
    process.env.QORVELIUM_SUPERADMIN_PASSWORD = 'Another-1'
    initDatabase()
    assert.deepEqual(status(), [
      { id: 'user_superadmin', marked: 1, status: 'ACTIVE' },
      { id: 'u1', marked: 0, status: 'SUSPENDED' },
      { id: 'u2', marked: 0, status: 'SUSPENDED' },
    ])
    assert.deepEqual(column('SELECT password_hash FROM users'), hash)
  })

  it('is not created without its settings, logs a warning if only one is set, and is not identified by an empty address', (test) => {
    const warn = test.mock.method(console, 'warn', () => {})
    process.env.QORVELIUM_SUPERADMIN_EMAIL = ''
    process.env.QORVELIUM_SUPERADMIN_PASSWORD = ''
    initDatabase()
    addUsers(['u1', null, { email: '' }])
    initDatabase()
    assert.deepEqual(status(), [{ id: 'u1', marked: 0, status: 'ACTIVE' }])
    assert.equal(warn.mock.callCount(), 0)
    process.env.QORVELIUM_SUPERADMIN_EMAIL = 'platform@example.com'
    initDatabase()
    assert.deepEqual(warn.mock.calls[0]?.arguments, [
      '[Database] Super Admin verification warning:',
      'Password must be a non-empty string',
    ])
    assert.equal(column('SELECT COUNT(*) FROM roles')[0], 10)
  })
})

describe('permissions', () => {
  it('revoked from a system role stay revoked, and new ones are granted to their roles', () => {
    initDatabase()
    db.exec(`DELETE FROM role_permissions WHERE role_id = 'role_sales' AND permission_id = 'sales.invoice.post';
      DELETE FROM permissions WHERE id = 'sales.order.view'`)
    initDatabase()
    const granted =
      "SELECT permission_id FROM role_permissions WHERE role_id = 'role_sales' AND permission_id"
    assert.deepEqual(column(`${granted} IN ('sales.invoice.post', 'sales.order.view')`), ['sales.order.view'])
  })

  it('of roles are copied to users without permissions of their own, except for company administrators', () => {
    initDatabase()
    addUsers(['admin', 'a'], ['clerk', 'a'], ['chosen', 'a'])
    db.exec(`INSERT INTO user_roles (user_id, role_id) VALUES ('admin', 'role_company_admin'),
        ('clerk', 'role_sales'), ('clerk', 'role_purchasing'), ('chosen', 'role_sales');
      INSERT INTO user_permissions (id, user_id, permission_id) VALUES ('own', 'chosen', 'hr.leave.view')`)
    initDatabase()
    const [copied] = column(`SELECT COUNT(DISTINCT permission_id) FROM role_permissions
      WHERE role_id IN ('role_sales', 'role_purchasing')`)
    assert.deepEqual(
      db.all(
        'SELECT user_id, COUNT(*) AS n, MIN(id) GLOB ? AS named FROM user_permissions GROUP BY 1',
        'up_*',
      ),
      [
        { user_id: 'chosen', n: 1, named: 0 },
        { user_id: 'clerk', n: copied, named: 1 },
      ],
    )
  })

  /** Users at the start, and the company administrators afterwards. */
  const appointments: [string, () => void, string[]][] = [
    [
      'the oldest active user of each company',
      () => addUsers(['u1', 'a', { status: 'SUSPENDED' }], ['u2', 'a'], ['u3', 'a'], ['u4', 'b']),
      ['u2', 'u4'],
    ],
    [
      'no one in a company that has an administrator, even a suspended one',
      () => {
        addUsers(['u1', 'a', { status: 'SUSPENDED' }], ['u2', 'a'])
        db.exec("INSERT INTO user_roles (user_id, role_id) VALUES ('u1', 'role_company_admin')")
      },
      ['u1'],
    ],
    [
      'no platform administrator and no user with permissions of their own',
      () => {
        addUsers(['u1', 'a', { is_super_admin: 1 }], ['u2', 'a'], ['u3', null])
        db.exec(
          "INSERT INTO user_permissions (id, user_id, permission_id) VALUES ('x', 'u2', 'hr.leave.view')",
        )
      },
      [],
    ],
    [
      'the oldest user without any role',
      () => {
        addUsers(['u1', 'a'], ['u2', 'a'], ['u3', 'a'])
        db.exec("INSERT INTO user_roles (user_id, role_id) VALUES ('u1', 'role_general_manager')")
      },
      ['u2'],
    ],
  ]
  for (const [name, prepare, expected] of appointments) {
    it(`makes administrator: ${name}`, () => {
      initDatabase()
      prepare()
      initDatabase()
      assert.deepEqual(
        column("SELECT user_id FROM user_roles WHERE role_id = 'role_company_admin' ORDER BY 1"),
        expected,
      )
    })
  }

  it('are rolled back with the transaction in which they are added', () => {
    initDatabase()
    db.exec('DELETE FROM roles')
    assert.throws(() =>
      db.transaction(() => {
        ensureRolesAndPermissions(db)
        assert.equal(column('SELECT COUNT(*) FROM roles')[0], 10)
        throw new Error('stop')
      }),
    )
    assert.equal(column('SELECT COUNT(*) FROM roles')[0], 0)
  })
})

it('the start ends if the disk runs full during an update', (test) => {
  initDatabase()
  test.mock.method(console, 'error', () => {})
  const up = () => {
    throw Object.assign(new Error('database or disk is full'), { code: 'SQLITE_FULL' })
  }
  ;(MIGRATIONS as Migration[]).push({ version: 9999, name: '9999_new_column', description: '', up })
  assert.throws(initDatabase, isDiskFull)
  ;(MIGRATIONS as Migration[]).pop()
  initDatabase()
})

describe('the platform database', () => {
  it('is updated with the company database, and only causes a warning if that fails', (test) => {
    initDatabase()
    assert.equal(centralDb.get('SELECT id FROM users')?.id, 'user_superadmin')

    const warn = test.mock.method(console, 'warn', () => {})
    db.close()
    rmSync(db.DEFAULT_DB_PATH)
    mkdirSync(db.DEFAULT_DB_PATH)
    initDatabase()
    assert.equal(warn.mock.calls[0]?.arguments[0], '[Database] Platform file not brought up to date:')
    db.close()
    rmSync(db.DEFAULT_DB_PATH, { recursive: true })
  })
})
