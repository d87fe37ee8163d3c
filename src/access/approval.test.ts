import assert from 'node:assert/strict'
import { copyFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, describe, it } from 'node:test'
import {
  ADMIN,
  CLERK,
  COMPANY,
  ctxOf,
  OTHER_ADMIN,
  OTHER_COMPANY,
  PLATFORM_ADMIN,
} from '../../tests/harness.ts'
import { assertPrivate } from '../../tests/platform.ts'
import { settings } from '../company/settings.ts'
import { centralDb, closeDatabase, DEFAULT_DB_PATH, db } from '../db/connections.ts'
import { appPaths } from '../db/paths.ts'
import type { PermissionKey } from '../db/permissionCatalogue.ts'
import { insertRow } from '../db/rows.ts'
import { InternalApproval, requireApproval } from './approval.ts'
import { confirmManager } from './confirmation.ts'
import { findManager } from './managers.ts'
import { hashPassword } from './passwords.ts'

const ACT = { action: 'VOID_INVOICE', entityType: 'Invoice', entityId: 'inv_1' }
const NO_PASSWORD = { message: /يرجى إدخال كلمة مرور حماية العمليات للمتابعة\.$/ }
const WRONG = { message: 'كلمة مرور حماية العمليات غير صحيحة.' }
const hash = hashPassword('حماية-2026')

const approve = (managerApproval?: object, userId = CLERK) =>
  requireApproval(ctxOf(userId, { managerApproval }), ACT)
const right = { txPassword: ' حماية-2026 ' }
const wrong = { password: 'wrong' }
const attempts = () => settings.read(COMPANY, 'tx_protection_failed_attempts')
const lastAudit = () => {
  const row = db.get('SELECT * FROM audit_logs ORDER BY rowid DESC LIMIT 1') ?? {}
  return { row, facts: JSON.parse(String(row.new_values)) }
}

beforeEach(() => {
  settings.write(COMPANY, 'tx_protection_enabled', 'true', 'security')
  settings.write(COMPANY, 'tx_protection_password_hash', hash, 'security')
  settings.write(COMPANY, 'tx_protection_failed_attempts', '0', 'security')
  settings.remove(COMPANY, 'tx_protection_locked_until')
})

describe('a protected operation', () => {
  it('is allowed while the company has protection switched off', () => {
    settings.write(COMPANY, 'tx_protection_enabled', 'false', 'security')
    for (const userId of [CLERK, OTHER_ADMIN]) assert.equal(approve({}, userId).method, 'PROTECTION_DISABLED')
  })

  it("is allowed with the company's password, which the audit log does not contain", () => {
    assert.deepEqual(approve(right), {
      authorized: true,
      method: 'GLOBAL_MANAGER_PROTECTION_PASSWORD',
      protectionEnabled: true,
      managerUser: null,
    })
    const { row, facts } = lastAudit()
    assert.deepEqual([row.action, row.user_id, row.entity_id], ['MANAGER_AUTH_SUCCESS', CLERK, 'inv_1'])
    assert.deepEqual(facts, {
      action: 'VOID_INVOICE',
      method: 'GLOBAL_MANAGER_PROTECTION_PASSWORD',
      authorizedByManager: 'ConfiguredProtectionPassword',
    })
  })

  it('is refused without a user or a password, without counting as a failed attempt', () => {
    const stranger = ctxOf(ADMIN)
    stranger.session = null
    assert.throws(() => requireApproval(stranger, ACT), { message: 'غير مصرح: يجب تسجيل الدخول للمتابعة.' })
    for (const approval of [undefined, { password: ' ' }, { bypassTxPassword: true, bypassProtection: true }])
      assert.throws(() => approve(approval), NO_PASSWORD)
    assert.equal(attempts(), '0')
  })

  it('allows the follow-up steps of an approved operation', () => {
    assert.equal(requireApproval(ctxOf(CLERK), ACT, new InternalApproval()).method, 'INTERNAL_BYPASS')
    const forged = JSON.parse('{}') as InternalApproval
    assert.throws(() => requireApproval(ctxOf(CLERK), ACT, forged))
  })

  it('is locked for the whole company after five wrong passwords', () => {
    for (let i = 0; i < 5; i++) assert.throws(() => approve(wrong), WRONG)
    assert.throws(() => approve(right, ADMIN), { message: /يرجى الانتظار لمدة 15 دقيقة\.$/ })

    settings.write(COMPANY, 'tx_protection_locked_until', '2020-01-01T00:00:00.000Z', 'security')
    assert.throws(() => approve(wrong), WRONG)
    assert.deepEqual([attempts(), lastAudit().facts.attempts], ['5', 6])
    assert.throws(() => approve(right), /يرجى الانتظار/)

    settings.write(COMPANY, 'tx_protection_locked_until', '2020-01-01T00:00:00.000Z', 'security')
    approve(right)
    assert.deepEqual([attempts(), settings.read(COMPANY, 'tx_protection_locked_until')], ['0', null])
  })

  it('counts a failure once, even if the surrounding transaction is rolled back', () => {
    assert.throws(() => db.transaction(() => approve(wrong)), WRONG)
    assert.equal(attempts(), '1')
    assert.equal(lastAudit().row.action, 'MANAGER_AUTH_FAILED')
    assert.throws(() => approve(wrong), WRONG)
    assert.equal(attempts(), '2')

    const rolledBack = () => {
      approve(right)
      throw new Error('stop')
    }
    assert.throws(() => db.transaction(rolledBack), /stop/)
    assert.equal(attempts(), '0')
    assert.equal(lastAudit().row.action, 'MANAGER_AUTH_SUCCESS')
  })
})

describe("a manager's approval", () => {
  const passwords = {
    [ADMIN]: 'own-nile',
    [CLERK]: 'own-clerk',
    [OTHER_ADMIN]: 'own-delta',
    [PLATFORM_ADMIN]: 'own-all',
  }
  for (const [id, password] of Object.entries(passwords))
    db.run('UPDATE users SET password_hash = ? WHERE id = ?', hashPassword(password), id)
  const setStatus = (status: string) => db.run('UPDATE users SET status = ? WHERE id = ?', status, ADMIN)

  it('is accepted only from a manager of this company', () => {
    const cases: [object, string | undefined][] = [
      [{ password: 'own-nile' }, ADMIN],
      [{ txPassword: 'own-nile', username: ' ADMIN ' }, ADMIN],
      [{ password: 'own-nile', email: `admin@${COMPANY}.example.com` }, ADMIN],
      [{ password: 'own-all' }, undefined],
      [{ password: 'own-all', username: 'admin' }, undefined],
      [{ password: 'own-clerk', username: 'clerk' }, undefined],
      [{ password: 'own-delta', username: 'admin' }, undefined],
    ]
    for (const [approval, managerId] of cases) {
      settings.write(COMPANY, 'tx_protection_failed_attempts', '0', 'security')
      if (!managerId) assert.throws(() => approve(approval), WRONG, JSON.stringify(approval))
      else assert.equal(approve(approval).managerUser?.id, managerId)
      assert.equal(attempts(), managerId ? '0' : '1')
    }
    setStatus('DISABLED')
    assert.throws(() => approve({ password: 'own-nile' }), WRONG)
    setStatus('ACTIVE')
  })

  it('is refused after 30 wrong passwords, even with correct ones in between', () => {
    insertRow('users', { id: 'guesser', company_id: COMPANY, name: 'x', status: 'ACTIVE' })
    for (let i = 0; i < 29; i++) {
      assert.throws(() => approve(wrong, 'guesser'), WRONG)
      assert.ok(approve(right, 'guesser').authorized)
    }
    assert.throws(() => approve(wrong, 'guesser'), WRONG)
    assert.throws(() => approve(right, 'guesser'), { code: 'TOO_MANY_ATTEMPTS' })
    assert.ok(approve(right).authorized)
  })

  it('does not replace a permission that the user lacks', () => {
    const read = (requiredPermission: PermissionKey) =>
      requireApproval(ctxOf(CLERK, { managerApproval: right }), { ...ACT, requiredPermission })
    assert.equal(read('sales.invoice.view').authorized, true)
    assert.throws(() => read('accounting.journal.post'), { message: /ليس لديك الصلاحية المطلوبة/ })
    assert.equal(lastAudit().facts.reason, 'LACKS_USER_PERMISSION')
    db.run(
      "INSERT INTO user_permissions (id, user_id, permission_id) VALUES ('up', ?, 'accounting.journal.post')",
      CLERK,
    )
    assert.equal(read('accounting.journal.post').authorized, true)
  })

  it('can be given in advance for one operation, and expires after two minutes', (t) => {
    process.env.QORVELIUM_AUTH_SECRET = 'key'
    const confirm = (given: object) => confirmManager(ctxOf(CLERK, { ...ACT, ...given }))
    const { manager, token } = confirm({ username: 'admin', password: 'own-nile' })
    assert.deepEqual([manager?.id, 'password_hash' in (manager ?? {})], [ADMIN, false])
    settings.write(COMPANY, 'tx_protection_failed_attempts', '3', 'security')

    const use = (act = {}, sent = token, userId = CLERK) =>
      requireApproval(ctxOf(userId, { managerApproval: { ...ACT, token: sent } }), { ...ACT, ...act }).method
    assert.equal(use(), 'TOKEN')
    assert.equal(lastAudit().facts.authorizedByManagerId, ADMIN)
    assert.equal(attempts(), '3')
    assert.equal(confirm({ token }).token, token)

    assert.throws(() => use({ action: 'VOID_PAYMENT' }), NO_PASSWORD)
    assert.throws(() => use({ entityId: 'inv_2' }), NO_PASSWORD)
    for (const forged of [token?.slice(0, -1), `${token}A`, `.${token?.split('.')[1]}`, 'a.b', '.'])
      assert.throws(() => use({}, forged as string), NO_PASSWORD)
    settings.write(OTHER_COMPANY, 'tx_protection_enabled', '1', 'security')
    assert.throws(() => use({}, token, OTHER_ADMIN), NO_PASSWORD)

    setStatus('DISABLED')
    assert.throws(() => use(), NO_PASSWORD)
    setStatus('ACTIVE')
    const inTenMinutes = new Date(Date.now() + 600_000).toISOString()
    settings.write(COMPANY, 'tx_protection_locked_until', inTenMinutes, 'security')
    assert.throws(() => use(), /يرجى الانتظار/)
    settings.remove(COMPANY, 'tx_protection_locked_until')

    t.mock.timers.enable({ apis: ['Date'], now: Date.now() + 120_001 })
    assert.throws(() => use(), NO_PASSWORD)
    t.mock.timers.reset()
    delete process.env.QORVELIUM_AUTH_SECRET
    assert.throws(() => use(), NO_PASSWORD)
    // Without the environment variable, the installation signs with a key of its own.
    assert.equal(use({}, confirm({ password: 'own-nile' }).token), 'TOKEN')
    assertPrivate(join(appPaths().dataDir, 'keys', 'approval.key'))
  })

  it('returns no token if no manager has given the approval', () => {
    const withoutManager = { authorized: true, manager: null, token: null }
    assert.deepEqual(confirmManager(ctxOf(CLERK, { password: 'حماية-2026' })), withoutManager)
    settings.write(COMPANY, 'tx_protection_enabled', 'false', 'security')
    assert.deepEqual(confirmManager(ctxOf(CLERK)), withoutManager)
  })

  it('uses the platform file for platform administrators', () => {
    const companyFile = join(appPaths().home, 'company.db')
    closeDatabase()
    copyFileSync(DEFAULT_DB_PATH, companyFile)
    db.switchPath(companyFile)
    assert.equal(findManager(PLATFORM_ADMIN)?.id, PLATFORM_ADMIN)
    centralDb.run("UPDATE users SET status = 'DISABLED' WHERE id = ?", PLATFORM_ADMIN)
    assert.equal(findManager(PLATFORM_ADMIN), undefined)
    assert.equal(approve({ password: 'own-nile' }).managerUser?.id, ADMIN)
  })
})
