import assert from 'node:assert/strict'
import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { before, beforeEach, describe, it } from 'node:test'
import {
  COMPANY,
  ctxOf,
  OTHER_COMPANY,
  PLATFORM_ADMIN,
  signIn,
  startServer,
  type TestServer,
  tokenOf,
} from '../../../../tests/harness.ts'
import { rowsContaining } from '../../../../tests/otherCompany.ts'
import { isDeleted } from '../../../access/deletedCompanies.ts'
import { getDefaultBackupDir } from '../../../backup/places.ts'
import { platformInquiriesDb } from '../../../db/central.ts'
import { db } from '../../../db/connections.ts'
import { dataConfigService } from '../../../db/dataLocation.ts'
import { appPaths } from '../../../db/paths.ts'
import { insertRow, updateRow } from '../../../db/rows.ts'
import { verifyWipeCommand } from '../../../platform/commands/wipes.ts'
import { updateCompanyStatus } from '../status.ts'
import { deleteCompany } from './deletion.ts'
import { getCompanyDeletionPreview } from './preview.ts'
import { getCompanyDeletionTombstones, reconcileStaleTombstones } from './records.ts'

const TEST_COMPANY = 'comp_small'
const NAME = 'مكتبة "الأمل" & أولاده'

/** Deletes the test company, with a valid confirmation by default. */
const remove = (body: object = {}) =>
  deleteCompany(
    ctxOf(PLATFORM_ADMIN, { confirmedCompanyName: ` ${NAME} `, explicitConfirmation: true, ...body }),
    TEST_COMPANY,
  )

const activate = () => updateCompanyStatus(ctxOf(PLATFORM_ADMIN, { status: 'ACTIVE' }), TEST_COMPANY)

const count = (table: string, file: Pick<typeof db, 'all'> = db) =>
  file.all(`SELECT 1 FROM ${table} WHERE company_id = ?`, TEST_COMPANY).length

const addWorkstation = (company_id: string, device_fingerprint: string) =>
  insertRow('company_workstations', { company_id, device_fingerprint, last_ip: '10.0.0.9' })

beforeEach(() => {
  for (const file of [db, platformInquiriesDb]) {
    file.run('DELETE FROM company_deletion_tombstones')
    file.run('DELETE FROM pending_local_wipes')
  }
  db.run('DELETE FROM superadmin_audit_logs')
  db.run('DELETE FROM companies WHERE id = ?', TEST_COMPANY)
  insertRow('companies', { id: TEST_COMPANY, name: NAME, slug: 'amal', email: 'amal@example.com' })
  insertRow('branches', { id: 'branch_amal', company_id: TEST_COMPANY, code: 'BR-001', name: 'x' })
  const person = { company_id: TEST_COMPANY, password_hash: 'x:y', username: 'amal', status: 'ACTIVE' }
  db.run("DELETE FROM users WHERE id = 'user_amal'")
  insertRow('users', { id: 'user_amal', name: 'أمل', ...person })
})

describe('the deletion of a company', () => {
  const refusals: [string, object, RegExp][] = [
    ['without its name', { confirmedCompanyName: undefined }, /^اسم الشركة التأكيدي غير متطابق/],
    ['with an extra blank in its name', { confirmedCompanyName: NAME.replace(' ', '  ') }, /غير متطابق/],
    ['without explicit consent', { explicitConfirmation: 1 }, /^الإقرار الصريح/],
  ]
  for (const [name, body, message] of refusals)
    it(`is refused ${name}, and changes nothing`, async () => {
      signIn('user_amal')
      const before = rowsContaining(TEST_COMPANY)
      await assert.rejects(remove(body), { code: 'VALIDATION_FAILED', message })
      assert.deepEqual(rowsContaining(TEST_COMPANY), before)
    })

  it('leaves a backup without secrets, a tombstone and signed wipe commands', async () => {
    const settings = {
      tx_protection_password_hash: 'secret-1',
      eta_token_pin: 'secret-2',
      invoice_prefix: 'INV-',
    }
    for (const [setting_key, setting_value] of Object.entries(settings))
      insertRow('company_settings', { id: setting_key, company_id: TEST_COMPANY, setting_key, setting_value })
    for (const fingerprint of ['desk', 'store']) addWorkstation(TEST_COMPANY, fingerprint)
    insertRow('users', { id: 'user_guest', company_id: TEST_COMPANY, name: 'x', is_super_admin: 1 })
    signIn('user_amal')
    dataConfigService.saveConfig({ activeCompanyId: TEST_COMPANY, activeCompanyName: NAME })

    const answer = await remove()
    assert.ok('deletedCounts' in answer)
    assert.deepEqual(answer.deletedCounts, { users: 1, sessions: 1 })
    assert.deepEqual([answer.localWipeRequested, answer.offlineDevicesPending], [true, 2])

    const text = readFileSync(join(appPaths().home, String(answer.backupFile)), 'utf8')
    assert.equal(createHash('sha256').update(text).digest('hex'), answer.backupSha256)
    const backup = JSON.parse(text)
    assert.deepEqual([backup.company.name, backup.users[0].username, backup.sessionsCount], [NAME, 'amal', 1])
    assert.match(text, /INV-/)
    assert.doesNotMatch(text, /secret-|x:y/)

    const [deletion] = getCompanyDeletionTombstones(ctxOf(PLATFORM_ADMIN))
    assert.equal(deletion?.status, 'PENDING_DEVICE_CONFIRMATIONS')
    const wipeCommands = [...(deletion?.devices ?? []), ...(deletion?.pendingWipes ?? [])].map(
      ({ signed_wipe_command }) => verifyWipeCommand(signed_wipe_command),
    )
    assert.deepEqual(
      wipeCommands.map((command) => [command?.companyId, command?.deviceFingerprint]),
      [
        [TEST_COMPANY, 'desk'],
        [TEST_COMPANY, 'store'],
        [TEST_COMPANY, null],
      ],
    )
    assert.deepEqual(
      ['device_wipe_tombstones', 'pending_local_wipes'].map((table) => count(table, platformInquiriesDb)),
      [2, 1],
    )
    assert.equal(dataConfigService.loadConfig().activeCompanyId, null)
    assert.equal(db.get("SELECT company_id FROM users WHERE id = 'user_guest'")?.company_id, null)
    assert.ok(isDeleted(TEST_COMPANY))
  })

  it('begins with a backup of the whole database, and deletes nothing if that fails', async () => {
    const packages = () => readdirSync(getDefaultBackupDir()).filter((name) => name.endsWith('.qvlt'))
    const earlier = new Set(packages())
    const before = rowsContaining(TEST_COMPANY)
    // Nothing can be written into a file.
    const folder = getDefaultBackupDir()
    renameSync(folder, `${folder}.away`)
    writeFileSync(folder, '')
    await assert.rejects(remove(), { code: 'DELETION_FAILED', message: /^لم يُحذف شيء/ })
    assert.deepEqual(rowsContaining(TEST_COMPANY), before)
    rmSync(folder)
    renameSync(`${folder}.away`, folder)

    await remove()
    const [made = ''] = packages().filter((name) => !earlier.has(name))
    const { dbBase64 } = JSON.parse(readFileSync(join(folder, made), 'utf8'))
    assert.ok(Buffer.from(dbBase64, 'base64').includes(NAME))
  })

  it('signs no wipe command if none is requested', async () => {
    addWorkstation(TEST_COMPANY, 'desk')
    await remove({ wipeLocalData: null })
    const [deletion] = getCompanyDeletionTombstones(ctxOf(PLATFORM_ADMIN))
    assert.deepEqual(
      [deletion?.wipe_local_data, deletion?.devices[0]?.signed_wipe_command, deletion?.pendingWipes],
      [0, null, []],
    )
  })

  it('changes nothing when it is repeated', async () => {
    const first = await remove()
    const before = rowsContaining(TEST_COMPANY)
    const again = await remove({ confirmedCompanyName: '' })
    assert.deepEqual(
      ['alreadyDeleted' in again, again.tombstoneId, again.summary.backupReference],
      [true, first.tombstoneId, first.summary.backupReference],
    )
    assert.deepEqual(rowsContaining(TEST_COMPANY), before)
    assert.equal(getCompanyDeletionPreview(TEST_COMPANY).company.status, 'DELETED')
    await assert.rejects(deleteCompany(ctxOf(PLATFORM_ADMIN), 'nobody'), {
      code: 'COMPANY_NOT_FOUND',
      status: 404,
    })
  })

  it('also deletes the inquiries of the company, and no others', async () => {
    const ask = (id: string, company_name: string, email: string) =>
      platformInquiriesDb.run(
        `INSERT INTO customer_inquiries (id, full_name, email, company_name, subject, message) VALUES (?, 'x', ?, ?, 'x', 'x')`,
        id,
        email,
        company_name,
      )
    ask('by-name', ` ${NAME} `, 'x@example.com')
    ask('by-address', '', 'AMAL@example.com')
    ask('others', 'شركة النيل', 'nile@example.com')
    updateRow('companies', COMPANY, { name: NAME })
    await remove()
    const left = platformInquiriesDb.all('SELECT id FROM customer_inquiries ORDER BY id')
    assert.deepEqual(left, [{ id: 'by-name' }, { id: 'others' }])
  })

  it('can be completed after a failure, and reuses the first backup', async () => {
    db.exec(`CREATE TABLE obstacles (user_id TEXT NOT NULL REFERENCES users(id));
      INSERT INTO obstacles VALUES ('user_amal')`)
    const files = () => readdirSync(join(appPaths().dataDir, 'backups', 'company_deletions')).length
    const earlier = files()
    await assert.rejects(remove(), { code: 'DELETION_FAILED', message: /^توقف الحذف قبل أن يكتمل/ })
    assert.equal(db.get('SELECT status FROM companies WHERE id = ?', TEST_COMPANY)?.status, 'DELETED')
    reconcileStaleTombstones()
    const [failed] = getCompanyDeletionTombstones(ctxOf(PLATFORM_ADMIN))
    assert.throws(activate, /^Refusal: حُذفت بعض سجلات هذه الشركة/)

    db.exec('DROP TABLE obstacles')
    const answer = await remove()
    assert.deepEqual([answer.tombstoneId, files()], [failed?.id, earlier + 1])
    assert.deepEqual([count('users'), count('pending_local_wipes')], [0, 2])
    assert.equal(db.all('SELECT 1 FROM superadmin_audit_logs WHERE entity_id = ?', TEST_COMPANY).length, 1)
  })

  it('can be undone before the first row is deleted, and then leaves no tombstone', async () => {
    db.exec("CREATE TRIGGER obstacle BEFORE DELETE ON branches BEGIN SELECT RAISE(ABORT, 'x'); END")
    await assert.rejects(remove())
    db.exec('DROP TRIGGER obstacle')
    activate()
    assert.ok(!isDeleted(TEST_COMPANY))
    assert.equal(count('company_deletion_tombstones', platformInquiriesDb), 0)
  })
})

/**
 * The statements at which the server is killed: before the first row is deleted, while the records are
 * written, during the purge, and after it.
 */
const KILL_POINTS = [
  'DELETE ON sessions',
  'INSERT ON device_wipe_tombstones',
  'DELETE ON accounts',
  'INSERT ON superadmin_audit_logs',
]

describe('a server that is killed while it deletes a company with rows in every table', () => {
  const body = { confirmedCompanyName: '', explicitConfirmation: true }
  const ask = ({ api }: TestServer) =>
    api<{ alreadyDeleted?: true }>('DELETE', `superadmin/companies/${OTHER_COMPANY}`, body, PLATFORM_ADMIN)

  before(() => {
    body.confirmedCompanyName = String(db.get('SELECT name FROM companies WHERE id = ?', OTHER_COMPANY)?.name)
    for (const company of [COMPANY, OTHER_COMPANY]) addWorkstation(company, 'shared')
    tokenOf(PLATFORM_ADMIN)
  })

  it('can complete the deletion later, and leaves every other company unchanged', {
    timeout: 600_000,
  }, async () => {
    await (await startServer()).stop()
    const others = rowsContaining(COMPANY)
    const books = rowsContaining(OTHER_COMPANY).accounts
    assert.ok(Object.keys(others).length > 70, 'The test company must have rows in more than 70 tables.')

    for (const moment of KILL_POINTS) {
      const server = await startServer({ NODE_OPTIONS: '--import ./tests/killFromSql.ts' })
      db.exec(`CREATE TRIGGER moment BEFORE ${moment} BEGIN SELECT die(); END`)
      const ended = once(server.process, 'exit')
      await assert.rejects(ask(server), `The server was not killed at ${moment}`)
      await ended
      db.exec('DROP TRIGGER moment')
      assert.deepEqual(rowsContaining(COMPANY), others, moment)
      assert.deepEqual(
        rowsContaining(OTHER_COMPANY).accounts,
        moment === KILL_POINTS.at(-1) ? undefined : books,
        moment,
      )
    }

    const server = await startServer()
    for (const round of ['completes the deletion', 'has nothing left to do']) {
      assert.equal((await ask(server)).data.alreadyDeleted, true)
      const acts = db.all("SELECT 1 FROM superadmin_audit_logs WHERE action = 'COMPANY_DELETED_PERMANENTLY'")
      assert.equal(acts.length, 1, round)
    }
    assert.deepEqual(rowsContaining(COMPANY), others)
    assert.deepEqual(Object.keys(rowsContaining('delta')), [
      'company_deletion_tombstones',
      'device_wipe_tombstones',
      'local_processed_commands',
      'pending_local_wipes',
      'superadmin_audit_logs',
    ])
    assert.deepEqual(db.all('PRAGMA foreign_key_check'), [])
  })
})
