/**
 * The routes that need a manager's approval. They are found by trying all routes, so new ones are covered
 * too.
 */
import assert from 'node:assert/strict'
import { before, describe, it } from 'node:test'
import { forgetWrongPasswords, getProtectionConfig } from '../src/access/protection.ts'
import { db } from '../src/db/connections.ts'
import { insertRow } from '../src/db/rows.ts'
import { companyRoutes, linesOf, type Route, routeName } from './companyRoutes.ts'
import { ADMIN, COMPANY, startServer } from './harness.ts'
import { fillTables, pathWithOwnRecord } from './otherCompany.ts'

const { api } = await startServer()

/** Routes that must require an approval. Others that turn out to require one are tested with them. */
const PROTECTED_ROUTES = linesOf(`
  POST transaction-security/verify
  POST confirm-manager
  PUT customers/:id
  DELETE customers/:id
  PUT suppliers/:id
  DELETE suppliers/:id
  PUT products/:id
  PATCH products/:id/active
  DELETE products/:id
  PUT warehouses/:id
  PATCH warehouses/:id/active
  DELETE warehouses/:id
  PUT accounts/:id
  PUT accounts/:id/(toggle-active|status)
  DELETE accounts/:id
  POST accounts/merge-execute
  POST fiscal-years/:id/close
  POST fiscal-years/:id/reopen
  POST accounting-periods/:id/close
  POST accounting-periods/:id/reopen
  POST accounting-periods/:id/toggle
  PUT journal-entries/:id
  DELETE journal-entries/:id
  POST journal-entries/:id/(reverse|cancel)
  POST reset-business-data
  PUT departments/:id/toggle-status
  PUT departments/:id
  DELETE departments/:id
  PUT positions/:id/toggle-status
  PUT positions/:id
  DELETE positions/:id
  PUT work-shifts/:id/toggle-status
  PUT work-shifts/:id
  DELETE work-shifts/:id
  PUT boms/:id/toggle-active
  PUT boms/:id
  DELETE boms/:id
  PUT employees/:id/toggle-active
  PUT employees/:id
  DELETE employees/:id
  PUT attendance/:id
  POST attendance/:id/reverse
  DELETE attendance/:id
  PUT eta/settings
  POST payroll/runs/:id/approve
  POST payroll/runs/:id/post
  POST payroll/runs/:id/reverse
  POST payroll/records/:id/adjust
`)

describe('operations protected by the password of a manager', () => {
  const PASSWORD = 'حماية-2026'
  const MISSING = /^هذا الإجراء محمي بكلمة مرور المدير/
  const WRONG = /^كلمة مرور حماية العمليات غير صحيحة/
  const LOCKED = /^تم قفل عمليات التحقق/
  const protectedRoutes: Route[] = []

  /** Calls a route on an existing record and returns the message of the response. */
  async function attempt([method, path]: Route, password?: string, userId = ADMIN): Promise<string> {
    fillTables()
    // Drafts can be changed, but an accounting period with drafts cannot be closed.
    db.run('UPDATE journal_entries SET status = ?', path.startsWith('journal') ? 'DRAFT' : 'POSTED')
    const texts = { name: 'x', description: 'x', reason: 'سبب واضح للتغيير', date: '2026-03-15' }
    const answer = await api(method, `tenant/${pathWithOwnRecord(path)}`, { ...texts, password }, userId)
    const { message, error = '' } = answer as { message?: string; error?: string }
    return message ?? error
  }

  /** Adds another administrator to the company. */
  function addAdministrator(number: number): string {
    const id = `user_colleague_${number}`
    if (db.get('SELECT 1 FROM users WHERE id = ?', id)) return id
    insertRow('users', { id, company_id: COMPANY, name: id, username: id, email: id, status: 'ACTIVE' })
    insertRow('user_roles', { id, user_id: id, role_id: 'role_company_admin' })
    return id
  }

  const isLocked = () => getProtectionConfig(COMPANY).isLocked
  const approvals = () => db.all("SELECT 1 FROM audit_logs WHERE action = 'MANAGER_AUTH_SUCCESS'").length

  before(async () => {
    // Without a hash there is nothing to compare a wrong password with, which saves time.
    db.run('UPDATE users SET password_hash = NULL')
    const protection = { enabled: true, newPassword: PASSWORD, confirmPassword: PASSWORD }
    await api('POST', 'tenant/transaction-security', protection)
    for (const route of companyRoutes)
      if (route[0] !== 'GET' && MISSING.test(await attempt(route))) protectedRoutes.push(route)
  })

  it('are refused without a password, which does not count as a failed attempt', () => {
    const found = protectedRoutes.map(routeName)
    const open = PROTECTED_ROUTES.filter((route) => !found.includes(route))
    assert.deepEqual([open, getProtectionConfig(COMPANY).failedAttempts], [[], 0])
  })

  it('are refused with a wrong password, and after five failures also with the right one', async () => {
    for (const [i, route] of protectedRoutes.entries()) {
      if (isLocked()) forgetWrongPasswords(COMPANY)
      // Each user has a limit of attempts too, so another user takes over after 20 routes.
      assert.match(
        await attempt(route, 'wrong', addAdministrator(Math.floor(i / 20))),
        WRONG,
        routeName(route),
      )
    }
    for (const [route] = protectedRoutes; route && !isLocked(); ) await attempt(route, 'wrong')
    for (const route of protectedRoutes)
      assert.match(await attempt(route, PASSWORD), LOCKED, routeName(route))
  })

  it('are approved with the right password', async () => {
    forgetWrongPasswords(COMPANY)
    for (const route of protectedRoutes) {
      const earlier = approvals()
      const answer = await attempt(route, PASSWORD)
      assert.ok(approvals() > earlier, `${routeName(route)}: ${answer}`)
    }
  })
})
