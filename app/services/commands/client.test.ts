import assert from 'node:assert/strict'
import { generateKeyPairSync, type KeyObject } from 'node:crypto'
import { mkdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { describe, it } from 'node:test'
import { verifyPassword } from '../../../src/access/passwords.ts'
import { updateCompanyUser } from '../../../src/company/userMaintenance.ts'
import { deleteCompanies } from '../../../src/db/companyDeletion.ts'
import { Connection } from '../../../src/db/connection.ts'
import { centralDb, db } from '../../../src/db/connections.ts'
import { writeFileAtomic } from '../../../src/db/files.ts'
import { appPaths } from '../../../src/db/paths.ts'
import { insertRow } from '../../../src/db/rows.ts'
import {
  getCommandStatus,
  listCompanyCommands,
  queuePasswordResetCommand,
} from '../../../src/platform/commands/commands.ts'
import { commandKeys } from '../../../src/platform/commands/keys.ts'
import { sealPassword } from '../../../src/platform/commands/sealing.ts'
import { proofOf, signCommand } from '../../../src/platform/commands/signing.ts'
import { signWipeCommand } from '../../../src/platform/commands/wipes.ts'
import { workstationsOf } from '../../../src/platform/commands/workstations.ts'
import {
  ADMIN,
  CLERK,
  COMPANY,
  ctxOf,
  OTHER_ADMIN,
  OTHER_COMPANY,
  PLATFORM_ADMIN,
  signIn,
  startServer,
  tokenOf,
} from '../../../tests/harness.ts'
import { assertPrivate } from '../../../tests/platform.ts'
import { LocalDatabaseManager } from '../localCache/database.ts'
import { type CommandResult, DesktopCentralClient } from './client.ts'

const server = await startServer()
const home = appPaths().home

/** A workstation with its own folder and fingerprint. All workstations use the company's database. */
function workstation(name: string, { isClient = false } = {}) {
  process.env.QORVELIUM_LOCAL_DB_DIR = join(home, name)
  const machine = {
    fingerprint: name.padEnd(64, '0'),
    hostname: `${name}-PC`,
    machineGuid: name,
    volumeSerial: 'VOL',
  }
  const localDatabase = new LocalDatabaseManager(() => machine)
  const client = new DesktopCentralClient({
    localDatabase,
    workstation: () => machine,
    getCentralApiUrl: () => server.url,
    isClientMode: () => isClient,
    folder: join(home, name),
  })
  return { ...machine, localDatabase, client }
}

const queue = (newPassword: string, targetUserId = CLERK) =>
  queuePasswordResetCommand({
    companyId: COMPANY,
    targetUserId,
    newPassword,
    actorUser: ctxOf(PLATFORM_ADMIN).user,
  })

const hashOf = (userId: string) =>
  db.get('SELECT password_hash AS hash FROM users WHERE id = ?', userId)?.hash
const hasPassword = (password: string, userId = CLERK) => verifyPassword(password, hashOf(userId))
const report = (commandId: string) => {
  const { status, errorMessage } = getCommandStatus(commandId) ?? {}
  return [status, errorMessage]
}

/** Replaces a command by a changed one that is signed with the given key. */
function replaceCommand(commandId: string, changes: object, key: KeyObject = commandKeys.signingKey()): void {
  const command = centralDb.get<{ token: string }>(
    'SELECT signed_command_token AS token FROM company_remote_commands WHERE id = ?',
    commandId,
  )
  const claims = JSON.parse(Buffer.from(command?.token.split('.')[0] ?? '', 'base64').toString())
  centralDb.run(
    'UPDATE company_remote_commands SET signed_command_token = ? WHERE id = ?',
    signCommand({ ...claims, ...changes }, key),
    commandId,
  )
}

describe('a remote password reset', () => {
  const { client, fingerprint } = workstation('host')
  const isOnline = () => queue('Nile-2027').hasActiveDevice

  it('needs a workstation at which an administrator has signed in', async () => {
    assert.deepEqual(await client.pollRemoteCommands(), [])
    await client.companySignedIn(COMPANY, tokenOf(CLERK), server.url)
    await client.pollRemoteCommands()
    assert.equal(isOnline(), false, 'A workstation without the keys cannot execute commands.')

    await client.companySignedIn(COMPANY, tokenOf(ADMIN), server.url)
    await client.pollRemoteCommands()
    assert.equal(isOnline(), true)
    assert.deepEqual(
      workstationsOf(COMPANY).map(({ device_name }) => device_name),
      ['host-PC'],
    )
    assertPrivate(join(home, 'host', 'workstation-company.json'))
  })

  it('is executed only once, even after a restart of the workstation', async () => {
    const token = signIn(CLERK)
    db.run("UPDATE users SET failed_login_attempts = 5, locked_until = '2099-01-01' WHERE id = ?", CLERK)
    const first = queue('نيل-٢٠٢٧-x1')
    const command = queue('Nile "2028"')
    const { client: restarted } = workstation('host')

    const [done, ...others] = await restarted.pollRemoteCommands()
    assert.deepEqual([done?.commandId, done?.updated, others], [command.commandId, true, []])
    assert.deepEqual(report(first.commandId), ['SUPERSEDED', null])
    assert.deepEqual(report(command.commandId), ['APPLIED', null])
    assert.ok(!JSON.stringify(listCompanyCommands(COMPANY)).includes('2028\\'))
    const credentials = { companyEmail: 'info@nile.example.com', username: 'clerk', password: 'Nile "2028"' }
    assert.equal((await server.api('POST', 'license/desktop-login', credentials, null)).success, true)
    const old = await fetch(`${server.url}/api/auth/me`, { headers: { Authorization: `Bearer ${token}` } })
    assert.equal(old.status, 401)

    const hash = hashOf(CLERK)
    centralDb.run("UPDATE company_remote_commands SET status = 'DELIVERED' WHERE id = ?", command.commandId)
    // Another workstation finds the first one's record in the company's database.
    for (const { client: other } of [workstation('host'), workstation('second')]) {
      await other.companySignedIn(COMPANY, signIn(ADMIN), server.url)
      const [again] = await other.processPendingRemoteCommands([
        {
          signedToken: listCompanyCommands(COMPANY).find(({ id }) => id === command.commandId)
            ?.signed_command_token,
        },
      ])
      assert.deepEqual([again?.replayed, again?.status], [true, 'APPLIED'])
    }
    assert.equal(hashOf(CLERK), hash)
    assert.deepEqual(report(command.commandId), ['APPLIED', null])
  })

  it('changes nothing if it is forged, expired, meant for others or invalid', async () => {
    const { privateKey } = generateKeyPairSync('ed25519')
    const sealedFor = (commandId: string, password: string, targetUserId = CLERK) => {
      const purpose = { commandId, companyId: COMPANY, targetUserId, keyDerivationSalt: 'ab'.repeat(16) }
      const encryptedPayload = sealPassword(password, commandKeys.companySecret(COMPANY), purpose)
      return { ...purpose, encryptedPayload }
    }
    const stranger = { targetUsername: 'nobody', targetUserEmail: null }
    const cases: [string, (id: string) => void, RegExp][] = [
      [
        'forged',
        (id) => replaceCommand(id, {}, privateKey),
        /^Invalid cryptographic signature: Wrong signature$/,
      ],
      ['too old', (id) => replaceCommand(id, { expiresAt: '2026-01-01T00:00:00.000Z' }), /^Command expired$/],
      [
        'foreign',
        (id) => replaceCommand(id, { companyId: OTHER_COMPANY }),
        /^Cross-tenant protection: Company ID mismatch$/,
      ],
      [
        'of another machine',
        (id) => replaceCommand(id, { deviceFingerprint: 'ff' }),
        /Meant for another workstation$/,
      ],
      [
        'for another user',
        (id) => replaceCommand(id, { targetUserId: ADMIN }),
        /unable to authenticate data/,
      ],
      ['short', (id) => replaceCommand(id, sealedFor(id, 'abc1234')), /^POLICY_VIOLATION: يجب ألا تقل/],
      [
        'for nobody',
        (id) => replaceCommand(id, { ...sealedFor(id, 'abcd1234', OTHER_ADMIN), ...stranger }),
        /^USER_NOT_FOUND/,
      ],
    ]
    const before = [CLERK, ADMIN, OTHER_ADMIN].map(hashOf)
    for (const [name, change, reason] of cases) {
      const { commandId } = queue('Wrong-2029')
      change(commandId)
      const [result] = await client.pollRemoteCommands()
      assert.equal(result?.success, false, name)
      const [status, fault] = report(commandId)
      assert.deepEqual([name, status], [name, 'FAILED'])
      assert.match(String(fault), reason, name)
    }
    assert.deepEqual([CLERK, ADMIN, OTHER_ADMIN].map(hashOf), before)

    // A user who was created again in the company's own file has another id there and is found by name.
    const { commandId } = queue('Wrong-2029')
    replaceCommand(commandId, sealedFor(commandId, 'Nile-2029', 'user_before'))
    await client.pollRemoteCommands()
    assert.ok(hasPassword('Nile-2029'))
  })

  it('does not replace a newer password', async (test) => {
    test.mock.timers.enable({ apis: ['Date'], now: Date.now() - 60 * 60_000 })
    const { commandId } = queue('Older-2030')
    test.mock.timers.reset()
    updateCompanyUser(ctxOf(ADMIN), CLERK, { password: 'Newer-2030' })
    await client.pollRemoteCommands()
    assert.match(report(commandId).join(), /^FAILED,SUPERSEDED/)
    assert.ok(hasPassword('Newer-2030'))
  })

  it('is ignored by a workstation that uses the database of another one', async () => {
    const { client: reader } = workstation('reader', { isClient: true })
    await reader.companySignedIn(COMPANY, tokenOf(ADMIN), server.url)
    const { commandId } = queue('Nile-2030')
    assert.deepEqual(await reader.pollRemoteCommands(), [])
    assert.deepEqual(report(commandId), ['PENDING', null])
  })

  it("is applied in the folder to which the company's data was moved", async () => {
    const moved = join(home, 'moved', 'qorvelium.db')
    mkdirSync(join(home, 'moved'))
    db.run('VACUUM INTO ?', moved)
    writeFileAtomic(
      appPaths().configFile,
      JSON.stringify({ isConfigured: true, dataPath: join(home, 'moved') }),
    )
    const before = hashOf(CLERK)
    queue('Moved-2030')
    assert.equal((await client.pollRemoteCommands())[0]?.updated, true)
    rmSync(appPaths().configFile)
    const file = new Connection(moved, [])
    const { hash } = file.get('SELECT password_hash AS hash FROM users WHERE id = ?', CLERK) ?? {}
    file.close()
    assert.deepEqual([verifyPassword('Moved-2030', hash), hashOf(CLERK)], [true, before])
  })

  it('accepts reports only from workstations of the company', async () => {
    const { commandId } = queue('Nile-2031')
    const sendReport = (facts: object) =>
      server.api<CommandResult>(
        'POST',
        'license/commands/ack',
        { commandId, companyId: COMPANY, ...facts },
        null,
      )
    const secret = commandKeys.companySecret(COMPANY)
    const proof = proofOf(secret, commandId, 'APPLIED', fingerprint)
    const refused = [
      {},
      { status: 'APPLIED', deviceFingerprint: fingerprint },
      { status: 'FAILED', deviceFingerprint: fingerprint, proof },
      { proof: proofOf(commandKeys.companySecret(OTHER_COMPANY), commandId, 'APPLIED', '') },
      { companyId: OTHER_COMPANY, deviceFingerprint: fingerprint, proof },
    ]
    for (const facts of refused) assert.equal((await sendReport(facts)).status, 400, JSON.stringify(facts))
    assert.equal(report(commandId)[0], 'PENDING')

    const errorMessage = `Key and Hash of ${'x'.repeat(600)}`
    const failed = { status: 'BROKEN', errorMessage, proof: proofOf(secret, commandId, 'BROKEN', '') }
    assert.deepEqual((await sendReport(failed)).data.success, false)
    assert.deepEqual(report(commandId), ['FAILED', `*** and *** of ${'x'.repeat(485)}`])
    assert.equal((await sendReport({ deviceFingerprint: fingerprint, proof })).data.status, 'APPLIED')
    assert.deepEqual(report(commandId), ['APPLIED', null])
  })
})

it('wipes a deleted company from each workstation, and counts only the workstations that confirm it', async () => {
  const stations = [workstation('first'), workstation('other')]
  const tombstone = { id: 'dtomb_1', company_id: COMPANY, company_name: 'النيل', affected_devices_count: 2 }
  const signWipe = (deviceFingerprint?: string) =>
    signWipeCommand({ companyId: COMPANY, tombstoneId: tombstone.id, deviceFingerprint }).signedToken
  for (const { client, localDatabase } of stations) {
    await client.companySignedIn(COMPANY, signIn(ADMIN), server.url)
    assert.equal((await client.syncMetadata(signIn(ADMIN))).success, true)
    assert.equal(client.getLocalCompanyInfo()?.companyName, ctxOf().company?.name)
    assert.ok(localDatabase.getUsersCache(COMPANY).length > 1)
  }
  insertRow('company_deletion_tombstones', { ...tombstone, signed_wipe_command: signWipe() })
  for (const { fingerprint } of stations)
    insertRow('device_wipe_tombstones', {
      id: `dwt_${fingerprint}`,
      tombstone_id: tombstone.id,
      company_id: COMPANY,
      device_fingerprint: fingerprint,
      signed_wipe_command: signWipe(fingerprint),
    })
  const deletion = () =>
    centralDb.get('SELECT confirmed_wiped_devices_count AS n, status FROM company_deletion_tombstones')
  const confirm = (facts: object) =>
    server.api<{ confirmed: boolean }>('POST', 'license/confirm-local-deletion', facts, null)

  const [first, second] = stations as [ReturnType<typeof workstation>, ReturnType<typeof workstation>]
  const deviceFingerprint = second.fingerprint
  assert.equal((await confirm({ companyId: COMPANY, deviceFingerprint })).status, 400)
  const stillThere = await confirm({
    deviceFingerprint,
    localWiped: false,
    wipeToken: signWipe(deviceFingerprint),
  })
  assert.equal(stillThere.data.confirmed, false)
  for (const forged of [signWipeCommand({ companyId: OTHER_COMPANY }).token, signWipe(first.fingerprint)])
    assert.equal(
      await second.client.processCompanyWipeOrder({ wipeLocalData: true, wipeCommand: forged }),
      false,
    )
  assert.ok(second.localDatabase.getCompanyMeta(COMPANY))

  // While the company still exists on the server, its deletion may have failed.
  await first.client.pollRemoteCommands()
  assert.ok(first.localDatabase.getCompanyMeta(COMPANY))
  deleteCompanies(centralDb, [COMPANY])
  await first.client.pollRemoteCommands()
  assert.deepEqual(deletion(), { n: 1, status: 'PENDING_DEVICE_CONFIRMATIONS' })
  assert.equal(first.localDatabase.getCompanyMeta(COMPANY), undefined)
  assert.ok(second.localDatabase.getCompanyMeta(COMPANY))
  await second.client.pollRemoteCommands()
  assert.deepEqual(deletion(), { n: 2, status: 'COMPLETED' })
  assert.equal(second.localDatabase.getUsersCache(COMPANY).length, 0)
})
