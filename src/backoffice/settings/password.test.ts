/**
 * The primary administrator's password and sessions, with a shared file and with separate files for platform
 * and company.
 */
import assert from 'node:assert/strict'
import { before, beforeEach, describe, it } from 'node:test'
import { separateFiles } from '../../../tests/files.ts'
import { CLERK, ctxOf, PASSWORD, PLATFORM_ADMIN, signIn, startServer } from '../../../tests/harness.ts'
import { hashPassword, verifyPassword } from '../../access/passwords.ts'
import { getSession } from '../../access/sessions.ts'
import { centralDb, type Db, db } from '../../db/connections.ts'
import { insertRow, updateRow } from '../../db/rows.ts'
import type { Ctx } from '../../http/context.ts'
import { changePassword } from './password.ts'
import { getActiveSessions, revokeOtherSessions, revokeSession } from './sessions.ts'

const NEW = 'منصة-2026-جديدة'
const FORM = { currentPassword: PASSWORD, newPassword: NEW, confirmPassword: NEW }

const change = (body: object) => changePassword(ctxOf(PLATFORM_ADMIN, { ...body }))

function page(token: string, id = ''): Ctx {
  const ctx = ctxOf(PLATFORM_ADMIN, {}, { id })
  ctx.token = token
  return ctx
}

const opens = (file: Db, password: string) =>
  verifyPassword(
    password,
    file.get('SELECT password_hash FROM users WHERE id = ?', PLATFORM_ADMIN)?.password_hash,
  )

const countSessions = (file: Db) =>
  file.all('SELECT 1 FROM sessions WHERE user_id = ?', PLATFORM_ADMIN).length

/** Copies a session into the company file, where earlier versions kept it. */
function copySession(token: string, file: Db = db): void {
  const session = centralDb.get<Record<string, string>>('SELECT * FROM sessions WHERE token = ?', token)
  if (file !== centralDb) insertRow('sessions', session ?? {}, file)
}

for (const files of ['one file', 'two files']) {
  const isApart = files === 'two files'

  describe(`with ${files}`, () => {
    before(() => {
      if (isApart) separateFiles()
    })
    beforeEach(() => {
      for (const file of new Set([centralDb.getDatabase(), db.getDatabase()])) {
        const open = { password_hash: hashPassword(PASSWORD), failed_login_attempts: 4 }
        file.run('DELETE FROM sessions')
        file.run(
          'UPDATE users SET password_hash = ?, failed_login_attempts = 4 WHERE id = ?',
          open.password_hash,
          PLATFORM_ADMIN,
        )
      }
    })

    it('lists the sessions of the administrator and ends others', () => {
      const own = signIn(PLATFORM_ADMIN)
      const other = signIn(PLATFORM_ADMIN)
      const third = signIn(PLATFORM_ADMIN)
      const stranger = signIn(CLERK)
      if (isApart) copySession(other)
      centralDb.run("UPDATE sessions SET expires_at = datetime('now', '-1 minute') WHERE token = ?", third)

      const sessions = getActiveSessions(page(own))
      assert.deepEqual(sessions.map(({ is_current }) => is_current).sort(), [false, true])
      assert.ok(!JSON.stringify(sessions).includes(own))
      const idOf = (token: string) =>
        String(centralDb.get('SELECT id FROM sessions WHERE token = ?', token)?.id)
      assert.throws(() => revokeSession(page(own, idOf(own))), { status: 400, message: /الجلسة الحالية/ })
      const gone = idOf(other)
      revokeSession(page(own, gone))
      assert.equal(getSession(other), null)
      assert.equal(db.get('SELECT 1 FROM sessions WHERE token = ?', other), undefined)
      for (const id of [
        gone,
        'revoke-others',
        String(db.get('SELECT id FROM sessions WHERE token = ?', stranger)?.id),
      ])
        assert.throws(() => revokeSession(page(own, id)), { status: 404 })

      const fourth = signIn(PLATFORM_ADMIN)
      if (isApart) copySession(fourth)
      // The expired session counts too.
      assert.equal(revokeOtherSessions(page(own)).revokedCount, 2)
      assert.match(revokeOtherSessions(page(own)).message, /^تم إنهاء 0 جلسة/)
      assert.ok(getSession(own) && getSession(stranger))
    })

    it('replaces the password in all files and ends every session', async () => {
      const tokens = [signIn(PLATFORM_ADMIN), signIn(PLATFORM_ADMIN)]
      const stranger = signIn(CLERK)
      if (isApart) copySession(tokens[0] ?? '')
      const { sessionsRevoked, revokedCount } = await change({
        current_pass: ` ${PASSWORD} `,
        new_password: ` ${NEW} `,
        password_confirmation: NEW,
      })
      assert.deepEqual([sessionsRevoked, revokedCount], [2, 2])
      for (const file of [centralDb, db])
        assert.deepEqual([opens(file, NEW), opens(file, PASSWORD), countSessions(file)], [true, false, 0])
      assert.equal(
        centralDb.get('SELECT failed_login_attempts AS n FROM users WHERE id = ?', PLATFORM_ADMIN)?.n,
        0,
      )
      assert.ok(getSession(stranger))
      const { new_values } =
        centralDb.get(
          "SELECT new_values FROM superadmin_audit_logs WHERE action = 'SUPER_ADMIN_PASSWORD_CHANGE' ORDER BY rowid DESC",
        ) ?? {}
      assert.equal(JSON.parse(String(new_values)).sessions_revoked, 2)
    })

    it('changes nothing if the new password is refused', async () => {
      const token = signIn(PLATFORM_ADMIN)
      const refused: [object, RegExp][] = [
        [{ currentPassword: '', current_password: PASSWORD }, /جميع حقول/],
        [{ newPassword: {}, confirmPassword: {} }, /جميع حقول/],
        [{ confirmPassword: 'other' }, /غير متطابقين/],
        [{ newPassword: '1234567 ', confirmPassword: '1234567' }, /8 خانات/],
        [
          { currentPassword: 'wrong-2026', newPassword: 'wrong-2026', confirmPassword: 'wrong-2026' },
          /مختلفة/,
        ],
        [{ currentPassword: 'wrong-2026' }, /الحالية غير صحيحة/],
      ]
      for (const [fields, message] of refused)
        await assert.rejects(change({ ...FORM, ...fields }), { message })
      assert.ok(opens(centralDb, PASSWORD) && getSession(token))
    })

    it('refuses the later of two simultaneous changes, because its old password is no longer valid', async () => {
      const other = 'كلمة-أخرى-2026'
      const results = await Promise.allSettled([
        change(FORM),
        change({ ...FORM, newPassword: other, confirmPassword: other }),
      ])
      assert.deepEqual(results.map(({ status }) => status).sort(), ['fulfilled', 'rejected'])
    })

    if (isApart)
      it('accepts the password of the company file, and adds the account there if it is missing', async () => {
        updateRow('users', PLATFORM_ADMIN, { password_hash: hashPassword('قديمة-2025') }, db)
        await change({ ...FORM, currentPassword: 'قديمة-2025' })
        db.run('DELETE FROM users WHERE id = ?', PLATFORM_ADMIN)
        await change({ ...FORM, currentPassword: NEW, newPassword: PASSWORD, confirmPassword: PASSWORD })
        assert.ok(opens(db, PASSWORD) && opens(centralDb, PASSWORD))
      })
  })
}

it('clears the session cookies after a password change, and keeps them after a refusal', async () => {
  const { url } = await startServer()
  const post = (token: string, body: object) =>
    fetch(`${url}/api/superadmin/settings/change-password`, {
      method: 'POST',
      headers: { Authorization: `Bearer ${token}`, 'Content-Type': 'application/json' },
      body: JSON.stringify(body),
    })
  const token = signIn(PLATFORM_ADMIN)
  const current = opens(centralDb, PASSWORD) ? PASSWORD : NEW
  const refused = await post(token, { ...FORM, currentPassword: 'wrong' })
  assert.deepEqual([refused.status, refused.headers.getSetCookie()], [400, []])
  const next = 'ثالثة-2026'
  const done = await post(token, { currentPassword: current, newPassword: next, confirmPassword: next })
  const cookies = done.headers.getSetCookie().map((cookie) => cookie.slice(0, cookie.indexOf(';')))
  assert.deepEqual([done.status, cookies], [200, ['qorvelium_superadmin_session=', 'reduveroz_oveva=']])
  assert.equal((await post(token, {})).status, 401)
})
