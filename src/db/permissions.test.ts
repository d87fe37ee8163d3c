import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { describe, it } from 'node:test'
import { CLERK } from '../../tests/company.ts'
import { ctxOf } from '../../tests/users.ts'
import { verifyPassword } from '../access/passwords.ts'
import { api } from '../api.ts'
import { db } from './connections.ts'
import { runDemoSeed } from './demoSeed.ts'
import { appPaths } from './paths.ts'
import { type PermissionKey, permissionsData } from './permissionCatalogue.ts'
import { runSystemSeed } from './seed.ts'

function keysOf(role: string): string[] {
  const grants = db.all<{ key: string }>(
    'SELECT permission_id AS key FROM role_permissions WHERE role_id = ?',
    `role_${role}`,
  )
  return grants.map(({ key }) => key)
}

describe('the permissions of a new database', () => {
  it('match the catalogue', () => {
    const stored = JSON.parse(readFileSync(join(import.meta.dirname, 'permissionsData.json'), 'utf8'))
    const isCurrent = JSON.stringify(stored) === JSON.stringify(permissionsData())
    assert.ok(isCurrent, 'permissionsData.json is out of date. Run "npm run permissions".')
  })

  it('include all that the guards of the API require', () => {
    db.run('DELETE FROM user_roles WHERE user_id = ?', CLERK)
    for (const { routes } of api)
      for (const { guards } of routes) for (const guard of guards) guard(ctxOf(CLERK))
    const refused = db.all<{ keys: string }>(
      "SELECT DISTINCT entity_id AS keys FROM audit_logs WHERE action = 'UNAUTHORIZED_ATTEMPT'",
    )
    const known = permissionsData().permissions.map(({ id }) => id)
    const asked = refused.flatMap(({ keys }) => keys.split(','))
    assert.ok(asked.length > 10)
    assert.deepEqual(
      asked.filter((key) => !known.includes(key)),
      [],
    )
  })

  /** Typical tasks of each role, and tasks that it must not be able to do. */
  const WORK: Record<string, { does: PermissionKey[]; not: PermissionKey[] }> = {
    company_admin: { does: ['settings.roles.edit', 'company.settings', 'hr.payroll.post'], not: [] },
    general_manager: {
      does: ['settings.users.edit', 'company.settings', 'accounting.journal.approve', 'hr.payroll.approve'],
      not: ['settings.roles.view', 'settings.roles.edit'],
    },
    accountant: {
      does: ['accounting.journal.post', 'accounting.entries.view', 'sales.collection.create'],
      not: ['sales.invoice.post', 'purchasing.invoice.post', 'hr.payroll.view', 'settings.company.edit'],
    },
    hr: {
      does: ['hr.payroll.settle', 'hr.advance.approve', 'hr.compensation.edit', 'hr.reports.view'],
      not: ['accounting.journal.view', 'settings.users.edit'],
    },
    sales: {
      does: ['sales.invoice.post', 'sales.collection.post', 'sales.report.view', 'inventory.product.view'],
      not: ['inventory.product.edit', 'purchasing.invoice.view', 'accounting.journal.view'],
    },
    purchasing: {
      does: ['purchasing.invoice.post', 'purchasing.bill.view', 'inventory.product.view'],
      not: ['sales.invoice.view', 'inventory.receipt.post'],
    },
    warehouse: {
      does: ['inventory.view', 'inventory.receipt.post', 'inventory.count.post', 'warehouse.document.create'],
      not: ['purchasing.order.edit', 'sales.invoice.view'],
    },
    production: {
      does: ['manufacturing.order.post', 'manufacturing.production.view', 'manufacturing.bom.print_details'],
      not: ['inventory.product.edit', 'hr.employee.view'],
    },
    project_manager: {
      does: ['projects.budget.approve', 'purchasing.order.create', 'hr.employee.view'],
      not: ['hr.employee.edit', 'hr.payroll.view'],
    },
    auditor: {
      does: ['accounting.journal.view', 'accounting.report.print', 'settings.company.view'],
      not: ['settings.company.edit', 'sales.invoice.view'],
    },
  }
  for (const [role, { does, not }] of Object.entries(WORK)) {
    it(`allow the role "${role}" its own tasks only`, () => {
      const held = keysOf(role)
      assert.deepEqual(
        does.filter((key) => !held.includes(key)),
        [],
      )
      assert.deepEqual(
        not.filter((key) => held.includes(key)),
        [],
      )
    })
  }
})

describe('the seed', () => {
  it('restores names and permissions of system roles if forced, and removes nothing', () => {
    db.exec(`UPDATE roles SET name = 'x' WHERE id = 'role_hr';
      UPDATE permissions SET name = 'Post' WHERE id = 'sales.invoice.post';
      DELETE FROM role_permissions WHERE permission_id = 'sales.invoice.post';
      INSERT INTO role_permissions VALUES ('own', 'role_hr', 'sales.invoice.post');
      INSERT INTO permissions (id, module) VALUES ('hr.later.view', 'hr')`)
    const state = () => [
      db.get("SELECT name FROM roles WHERE id = 'role_hr'")?.name,
      db.get("SELECT name FROM permissions WHERE id = 'sales.invoice.post'")?.name,
      keysOf('sales').includes('sales.invoice.post'),
      keysOf('hr').includes('sales.invoice.post'),
      keysOf('hr').includes('hr.later.view'),
    ]
    runSystemSeed()
    assert.deepEqual(state(), ['x', 'Post', false, true, false])
    runSystemSeed(true)
    assert.deepEqual(state(), ['الموارد البشرية (HR)', 'Post', true, true, true])
  })

  it('reports existing seed data for the database of a company, but not for a new one', (test) => {
    const log = test.mock.method(console, 'log', () => {})
    const reports = (path: string) => {
      log.mock.resetCalls()
      db.switchPath(path)
      runSystemSeed()
      const texts = log.mock.calls.map(({ arguments: [text] }) => text)
      return texts.includes('Database already initialized with seed data.')
    }
    const path = db.getActivePath()
    assert.equal(reports(join(appPaths().home, 'new.db')), false)
    assert.equal(reports(path), true)
  })

  it('adds a demo company whose users can sign in with the configured or printed password', (test) => {
    const count = () =>
      ['companies', 'branches', 'warehouses', 'users', 'user_roles'].map(
        (table) => db.all(`SELECT id FROM ${table}`).length,
      )
    const before = count()
    const passes = (password = '') =>
      verifyPassword(
        password,
        db.get("SELECT password_hash FROM users WHERE username = 'manager'")?.password_hash,
      )
    const log = test.mock.method(console, 'log', () => {})
    runDemoSeed()
    const printed = log.mock.calls.map(({ arguments: [text] }) => text).join('\n')
    assert.match(printed, /info@tavrel\.example/)
    assert.ok(passes(/Password: (.*)/.exec(printed)?.[1]))

    process.env.QORVELIUM_DEMO_PASSWORD = 'Demo-2026'
    runDemoSeed()
    assert.deepEqual(
      count().map((now, index) => now - (before[index] ?? 0)),
      [1, 2, 3, 7, 7],
    )
    assert.ok(passes('Demo-2026'))
  })
})
