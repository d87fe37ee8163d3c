import assert from 'node:assert/strict'
import { describe, it } from 'node:test'
import { canonicalJson } from '../../../core/commands/canonicalJson.ts'
import {
  ADMIN,
  CLERK,
  COMPANY,
  ctxOf,
  OTHER_ADMIN,
  OTHER_COMPANY,
  PLATFORM_ADMIN,
  startServer,
  tokenOf,
} from '../../../tests/harness.ts'
import { centralDb, db } from '../../db/connections.ts'
import { insertRow } from '../../db/rows.ts'
import { getCommandStatus, listCompanyCommands, queuePasswordResetCommand } from './commands.ts'
import { getPendingCommandsForDevice } from './delivery.ts'
import { commandKeys } from './keys.ts'
import { getSyncPayload, type SyncPayload } from './metadata.ts'
import { signCommand, verifyCommand } from './signing.ts'
import { signWipeCommand, verifyWipeCommand } from './wipes.ts'

describe('a signed command', () => {
  const claims = { Zeta: 1, alpha: 'نص "أ"\\\n\u0001', beta: null, nested: { b: true, a: [] } }

  it('is accepted in exactly one form', () => {
    assert.equal(
      canonicalJson({ beta: null, nested: { b: true, a: [] }, alpha: claims.alpha, Zeta: 1 }),
      '{"Zeta":1,"alpha":"نص \\"أ\\"\\\\\\n\\u0001","beta":null,"nested":{"a":[],"b":true}}',
    )
    const token = signCommand(claims, commandKeys.signingKey())
    const [payload = '', signature = ''] = token.split('.')
    const errorOf = (text: unknown) => {
      const verified = verifyCommand(text, commandKeys.publicKey())
      return verified.valid ? undefined : verified.error
    }
    assert.equal(errorOf(token), undefined)
    const altered = (text: string, at: number) =>
      text.slice(0, at) + (text[at] === 'A' ? 'B' : 'A') + text.slice(at + 1)
    const bytes = Buffer.from(signature, 'base64')
    const wrong = [
      undefined,
      payload,
      `${altered(payload, 20)}.${signature}`,
      `${payload}.${altered(signature, 20)}`,
      // The last letter before the padding has bits without a meaning.
      `${payload}.${signature.replace(/(.)==$/, (_, last) => `${String.fromCharCode(last.charCodeAt(0) + 1)}==`)}`,
      `${payload}.${signature.slice(0, -2)}`,
      `${payload}.${bytes.subarray(1).toString('base64')}`,
      `${payload}.${Buffer.concat([bytes, bytes.subarray(0, 1)]).toString('base64')}`,
    ]
    for (const text of wrong) assert.ok(errorOf(text), String(text))
  })

  it('is not accepted as a wipe command if it has another action', () => {
    const one = signWipeCommand({ companyId: COMPANY })
    const two = signWipeCommand({ companyId: COMPANY })
    assert.notEqual(one.token, two.token)
    assert.equal(verifyWipeCommand(two.token)?.companyId, COMPANY)
    const reset = { ...one.payload, action: 'RESET_COMPANY_USER_PASSWORD' }
    assert.equal(verifyWipeCommand(signCommand(reset, commandKeys.signingKey())), undefined)
  })
})

describe('a password reset in the back office', () => {
  const primary = ctxOf(PLATFORM_ADMIN).user
  const reset = { companyId: COMPANY, targetUserId: CLERK, newPassword: 'سر123456', actorUser: primary }

  it('is refused without the right, and for users of another company', () => {
    const delegate = {
      id: 'a',
      is_super_admin: 1,
      company_access_scope: 'SELECTED',
      assigned_company_ids: [COMPANY],
      admin_permissions: ['users:reset_password'],
    }
    const cases: [object, RegExp][] = [
      [{ actorUser: ctxOf(ADMIN).user }, /امتيازات إدارة المنصة/],
      [
        { actorUser: { ...delegate, assigned_company_ids: [OTHER_COMPANY] } },
        /^Access Denied: ليس لديك تصريح/,
      ],
      [
        { actorUser: { ...delegate, admin_permissions: ['companies:edit'] } },
        /^Access Denied: ليس لديك صلاحية/,
      ],
      [{ companyId: '' }, /^معرف المنشأة مطلوب/],
      [{ newPassword: 'abc1234' }, /لا? ?تقل|ألا تقل/],
      [{ newPassword: 'abcdefgh' }, /أحرف وأرقام/],
      [{ newPassword: 'كلمة١٢٣٤٥٦' }, /أحرف وأرقام/],
      [{ companyId: 'comp_none' }, /غير موجودة/],
      [{ targetUserId: 'nobody' }, /المستخدم المحدد غير موجود/],
      [{ targetUserId: PLATFORM_ADMIN }, /مسؤولي المنصة/],
      [{ targetUserId: OTHER_ADMIN }, /لا ينتمي/],
    ]
    for (const [changes, message] of cases)
      assert.throws(() => queuePasswordResetCommand({ ...reset, ...changes }), { message }, String(message))
    assert.deepEqual(listCompanyCommands(COMPANY), [])
    assert.equal(queuePasswordResetCommand({ ...reset, actorUser: delegate }).status, 'PENDING')
  })

  it('replaces an earlier one for the same user, and is handed out until it expires', () => {
    const other = queuePasswordResetCommand({ ...reset, targetUserId: ADMIN })
    const handedOut = () => getPendingCommandsForDevice(COMPANY).map(({ id, status }) => [id, status])
    assert.equal(handedOut().length, 2)
    const { commandId } = queuePasswordResetCommand(reset)
    assert.deepEqual(handedOut(), [
      [other.commandId, 'DELIVERED'],
      [commandId, 'PENDING'],
    ])
    assert.equal(getCommandStatus(commandId)?.statusAr, 'تم استلام الأمر بواسطة البرنامج')
    centralDb.run(
      "UPDATE company_remote_commands SET expires_at = '2026-01-01T00:00:00.000Z' WHERE id = ?",
      commandId,
    )
    assert.deepEqual(handedOut(), [[other.commandId, 'DELIVERED']])
    assert.equal(getCommandStatus(commandId)?.status, 'EXPIRED')
  })
})

describe('the company data for workstations', async () => {
  const { url } = await startServer()
  const ask = (path: string, headers = {}, userId = ADMIN) =>
    fetch(`${url}/api/${path}`, { headers: { Authorization: `Bearer ${tokenOf(userId)}`, ...headers } })

  it('is sent once for each version, and without any password', async () => {
    const role_id = db.get<{ id: string }>("SELECT id FROM roles WHERE code = 'COMPANY_ADMIN'")?.id
    insertRow('user_roles', { id: 'second_role', user_id: CLERK, role_id })
    const answer = await ask('v1/sync/metadata')
    const text = await answer.text()
    assert.doesNotMatch(text, /password|[0-9a-f]{32}:/)
    const { data }: { data: SyncPayload } = JSON.parse(text)
    const people = Number(db.get('SELECT COUNT(*) AS n FROM users WHERE company_id = ?', COMPANY)?.n)
    assert.deepEqual([data.totalUsersCount, data.users.length], [people, people + 1])
    assert.deepEqual(data.currentUser.permissions, ctxOf(ADMIN).permissions)

    const version = answer.headers.get('etag') ?? ''
    assert.equal(version, `"${data.versionHash}"`)
    for (const [path, headers] of [
      ['sync/metadata', { 'If-None-Match': version }],
      [`sync/metadata?version=${data.versionHash}`, {}],
    ] as const) {
      const same = await ask(path, headers)
      assert.deepEqual([same.status, same.headers.get('etag'), await same.text()], [304, version, ''])
    }
    assert.equal((await ask('sync/metadata', { 'If-None-Match': `W/${version}` })).status, 200)
    db.run("UPDATE companies SET name = 'اسم جديد' WHERE id = ?", COMPANY)
    assert.equal((await ask('sync/metadata', { 'If-None-Match': version })).status, 200)
  })

  it('is only for users of the company, and so are its keys', async () => {
    assert.equal((await ask(`sync/metadata?companyId=${OTHER_COMPANY}`)).status, 403)
    assert.equal((await ask(`sync/metadata?companyId=${OTHER_COMPANY}`, {}, PLATFORM_ADMIN)).status, 200)
    assert.equal((await ask('license/commands/keys', {}, OTHER_ADMIN)).status, 200)
    db.run("UPDATE companies SET status = 'SUSPENDED' WHERE id = ?", COMPANY)
    const { user } = ctxOf(PLATFORM_ADMIN)
    assert.throws(() => getSyncPayload({ callerUser: user, requestedCompanyId: COMPANY }), {
      code: 'COMPANY_SUSPENDED',
      status: 403,
    })
    assert.equal((await ask('license/commands/keys', {}, PLATFORM_ADMIN)).status, 403)
  })
})
