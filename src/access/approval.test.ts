import assert from 'node:assert/strict'
import { beforeEach, describe, it } from 'node:test'
import { ADMIN, CLERK, COMPANY, ctxOf, OTHER_ADMIN } from '../../tests/harness.ts'
import { settings } from '../company/settings.ts'
import { db } from '../db/connections.ts'
import { InternalApproval, requireApproval } from './approval.ts'
import { hashPassword } from './passwords.ts'

const ACT = { action: 'VOID_INVOICE', entityType: 'Invoice', entityId: 'inv_1' }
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
  it('passes while the company protects nothing', () => {
    settings.write(COMPANY, 'tx_protection_enabled', 'false', 'security')
    for (const userId of [CLERK, OTHER_ADMIN]) assert.equal(approve({}, userId).method, 'PROTECTION_DISABLED')
  })

  it("passes with the company's password, which the record does not show", () => {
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

  it('is refused without a user or a password, which counts as no failure', () => {
    const stranger = ctxOf(ADMIN)
    stranger.session = null
    assert.throws(() => requireApproval(stranger, ACT), { message: 'غير مصرح: يجب تسجيل الدخول للمتابعة.' })
    for (const approval of [undefined, { password: ' ' }, { bypassTxPassword: true, bypassProtection: true }])
      assert.throws(() => approve(approval), { message: /يرجى إدخال كلمة مرور حماية العمليات للمتابعة\.$/ })
    assert.equal(attempts(), '0')
  })

  it('lets the follow-on steps of an approved one pass', () => {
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

  it('counts a failure once, also when the operation around it is undone', () => {
    assert.throws(() => db.transaction(() => approve(wrong)), WRONG)
    assert.equal(attempts(), '1')
    assert.equal(lastAudit().row.action, 'MANAGER_AUTH_FAILED')
    assert.throws(() => approve(wrong), WRONG)
    assert.equal(attempts(), '2')

    const undone = () => {
      approve(right)
      throw new Error('stop')
    }
    assert.throws(() => db.transaction(undone), /stop/)
    assert.equal(attempts(), '0')
    assert.equal(lastAudit().row.action, 'MANAGER_AUTH_SUCCESS')
  })
})
