import assert from 'node:assert/strict'
import { beforeEach, it } from 'node:test'
import { COMPANY, ctxOf, PASSWORD } from '../../tests/harness.ts'
import { getProtectionConfig, isProtectionPassword } from '../access/protection.ts'
import { db } from '../db/connections.ts'
import { settings } from './settings.ts'
import { updateTransactionSecurityConfig, verifyTransactionPassword } from './transactionSecurity.ts'

const ctx = ctxOf()
const save = (data: object) => updateTransactionSecurityConfig(ctx, { ...data })
const set = (password: string) => ({ newPassword: password, confirmPassword: password.trim() })
const lastAudit = () =>
  JSON.parse(String(db.get('SELECT new_values FROM audit_logs ORDER BY rowid DESC LIMIT 1')?.new_values))

beforeEach(() => db.run('DELETE FROM company_settings'))

it('protection cannot be switched on without a password', () => {
  const cases: [object, RegExp][] = [
    [{ enabled: true }, /يجب تعيين/],
    [{ enabled: true, newPassword: '    ' }, /يجب تعيين/],
    [{ enabled: true, ...set(' 12 ') }, /4 خانات/],
    [{ enabled: true, newPassword: '1234', confirmPassword: '12345' }, /غير متطابقين/],
  ]
  for (const [data, message] of cases) assert.throws(() => save(data), message)
  assert.deepEqual(settings.read(COMPANY), {})

  const { enabled, hasPassword, failedAttempts } = save({ enabled: true, ...set(' 1234 ') })
  assert.deepEqual([enabled, hasPassword, failedAttempts], [true, true, 0])
  assert.ok(isProtectionPassword(COMPANY, '1234'))
  assert.deepEqual(lastAudit(), { enabled: true, passwordUpdated: true })
})

it('every change needs the exact current password', () => {
  save({ enabled: true, ...set('1234') })
  for (const data of [{ enabled: false }, { enabled: null }, { newPassword: ' ' }, set('5678')]) {
    assert.throws(() => save(data), /يرجى إدخال كلمة المرور الحالية/)
    assert.throws(() => save({ ...data, currentPassword: ' 1234' }), /الحالية غير صحيحة/)
  }
  assert.equal(getProtectionConfig(COMPANY).failedAttempts, 0)
  assert.equal(save({}).enabled, true)
  assert.equal(save({ enabled: null, currentPassword: '1234' }).enabled, false)
  assert.deepEqual(lastAudit(), { enabled: false, passwordUpdated: false })
})

it('an administrator who has forgotten the password can replace it with his own', () => {
  save({ enabled: true, ...set('1234') })
  save({ currentPassword: PASSWORD, ...set('5678') })
  assert.ok(isProtectionPassword(COMPANY, '5678'))
})

it('a new password ends the lock that wrong ones have caused', () => {
  assert.deepEqual(verifyTransactionPassword(ctx, 'any'), { valid: true, required: false })
  save({ enabled: true, ...set('1234') })
  for (let i = 0; i < 5; i++) assert.throws(() => verifyTransactionPassword(ctx, 'wrong'), /غير صحيحة/)
  assert.throws(() => verifyTransactionPassword(ctx, '1234'), /15 دقيقة/)
  assert.equal(save({ currentPassword: '1234', ...set('5678') }).isLocked, false)
  assert.deepEqual(verifyTransactionPassword(ctx, '5678'), { valid: true, required: true })
})
