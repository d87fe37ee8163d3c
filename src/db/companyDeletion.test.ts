import assert from 'node:assert/strict'
import { spawnSync } from 'node:child_process'
import { before, describe, it } from 'node:test'
import { insertMany } from '../../tests/busyYear.ts'
import { ADMIN, CLERK, COMPANY, OTHER_COMPANY, PLATFORM_ADMIN } from '../../tests/company.ts'
import { separateFiles } from '../../tests/files.ts'
// Importing this adds a row for both companies to every table.
import { rowsContaining } from '../../tests/otherCompany.ts'
import { validateBackupFile } from '../backup/validate.ts'
import { cleanDatabase } from './clean.ts'
import { deleteCompanies, deletionSteps } from './companyDeletion.ts'
import { centralDb, DEFAULT_DB_PATH, db } from './connections.ts'
import { insertRow } from './rows.ts'

/** Tables that may still contain a deleted company. */
const OUTLIVING = [
  'company_deletion_tombstones',
  'device_wipe_tombstones',
  'local_processed_commands',
  'pending_local_wipes',
  'superadmin_audit_logs',
]

before(() => {
  for (const [company, admin] of [
    [COMPANY, ADMIN],
    [OTHER_COMPANY, 'user_delta_admin'],
  ]) {
    insertRow('notification_reads', { notification_id: `${company}_notifications`, user_id: admin })
    insertRow('admin_company_assignments', { admin_id: PLATFORM_ADMIN, company_id: company })
    insertRow('company_workstations', { company_id: company, device_fingerprint: 'shared' })
  }
})

describe('deleteCompanies', () => {
  it('finds little left of a large company after `deletionSteps`, which keep the rows of other companies', () => {
    const others = rowsContaining(COMPANY)
    const account_id = `(SELECT id FROM accounts WHERE company_id = '${OTHER_COMPANY}')`
    const entry = {
      id: "'large_' || i",
      company_id: `'${OTHER_COMPANY}'`,
      entry_number: 'i',
      date: "'2026-01-01'",
    }
    insertMany(2500, 'journal_entries', { ...entry, description: "'x'" })
    insertMany(2500, 'journal_lines', { id: entry.id, entry_id: entry.id, account_id })
    for (const _ of deletionSteps(db, OTHER_COMPANY));
    for (const table of ['journal_entries', 'journal_lines'])
      assert.deepEqual(db.all(`SELECT 1 FROM ${table} WHERE id LIKE 'large_%'`), [], table)
    assert.deepEqual(rowsContaining(COMPANY), others)
  })

  it('deletes the rows of the company from all tables and keeps those of other companies', () => {
    const others = rowsContaining(COMPANY)
    assert.ok(Object.keys(others).length > 70, 'Too few tables have been filled.')
    deleteCompanies(db, [OTHER_COMPANY])
    assert.deepEqual(Object.keys(rowsContaining('delta')), OUTLIVING)
    assert.deepEqual(rowsContaining(COMPANY), others)
    assert.deepEqual(
      db.all('SELECT company_id FROM superadmin_audit_logs WHERE company_id IS NULL').length,
      1,
    )
    assert.deepEqual(db.all('PRAGMA foreign_key_check'), [])
  })

  it('deletes nothing if one row cannot be deleted', () => {
    db.exec(`CREATE TABLE obstacles (user_id TEXT NOT NULL REFERENCES users(id));
      INSERT INTO obstacles VALUES ('${CLERK}')`)
    const before = rowsContaining(COMPANY)
    assert.throws(() => deleteCompanies(db, [COMPANY]), /constraint/)
    assert.deepEqual(rowsContaining(COMPANY), before)
    db.exec('DROP TABLE obstacles')
  })
})

describe('cleanDatabase', () => {
  it('keeps the given companies and users, and platform administrators', () => {
    insertRow('companies', { id: 'demo', name: 'شركة تجريبية' })
    insertRow('users', { id: 'demo_user', company_id: 'demo' })
    insertRow('deleted_account_codes', { company_id: 'gone', code: '1010' })
    db.run('UPDATE production_orders SET released_by = ?', CLERK)

    for (const round of ['the first time', 'again']) {
      cleanDatabase({ companies: [COMPANY], users: [ADMIN] })
      assert.deepEqual(
        db.all('SELECT id FROM companies UNION ALL SELECT id FROM users ORDER BY id').map(({ id }) => id),
        [COMPANY, ADMIN, PLATFORM_ADMIN],
        round,
      )
      assert.deepEqual(db.all('SELECT company_id, released_by FROM production_orders'), [
        { company_id: COMPANY, released_by: null },
      ])
      assert.deepEqual([rowsContaining('demo'), rowsContaining('gone'), rowsContaining(CLERK)], [{}, {}, {}])
    }
  })

  it('also deletes the copies in the platform database, except for companies that have their books elsewhere', () => {
    separateFiles()
    insertRow('companies', { id: 'far', name: 'x' }, centralDb)
    for (const [id, company_id] of Object.entries({ far_user: 'far', copy: COMPANY }))
      insertRow('users', { id, company_id }, centralDb)
    const record = { action: 'x', entity_type: 'Company' }
    for (const company_id of [COMPANY, null])
      insertRow('superadmin_audit_logs', { id: `about ${company_id}`, company_id, ...record })
    cleanDatabase({ companies: [COMPANY], users: [ADMIN] })
    assert.deepEqual(
      centralDb
        .all('SELECT id FROM companies UNION ALL SELECT id FROM users ORDER BY id')
        .map(({ id }) => id),
      [COMPANY, 'far', 'far_user', ADMIN, PLATFORM_ADMIN],
    )
    // The company may be given this file.
    assert.deepEqual(db.all('SELECT DISTINCT company_id FROM superadmin_audit_logs'), [
      { company_id: COMPANY },
    ])
  })

  it('reopens a suspended company unless the installation has a platform administrator', () => {
    const files = [db, centralDb]
    const statusesAfter = () => {
      for (const file of files) file.run("UPDATE companies SET status = 'SUSPENDED' WHERE id = ?", COMPANY)
      cleanDatabase({ companies: [COMPANY], users: [ADMIN] })
      return files.map((file) => file.get('SELECT status FROM companies WHERE id = ?', COMPANY)?.status)
    }
    assert.deepEqual(statusesAfter(), ['SUSPENDED', 'SUSPENDED'])
    for (const file of files) file.run('DELETE FROM users WHERE id = ?', PLATFORM_ADMIN)
    assert.deepEqual(statusesAfter(), ['ACTIVE', 'ACTIVE'])
  })

  it('deletes nothing if a given id does not exist, or if none is given, and says which there are', () => {
    const clean = (...options: string[]) =>
      String(spawnSync(process.execPath, ['scripts/clean.ts', ...options]).stderr)
    assert.match(clean('--keep-company', 'comp_nil'), /no companies comp_nil\.\n$/)
    const ids = `[^]+${COMPANY}  .+\\n  ${ADMIN}  `
    assert.match(clean(), new RegExp(`^Name what is to stay${ids}`))
    // npm keeps the option for itself if the "--" before it is missing.
    assert.match(clean(COMPANY), new RegExp(`^Unexpected argument '${COMPANY}'${ids}`))
    assert.match(clean('--keep-company', COMPANY, '--keep-usr', ADMIN), /^Unknown option '--keep-usr'/)
    assert.equal(db.all('SELECT id FROM companies').length, 1)
  })

  it('keeps all users of a company unless some are named, and asks before none is an administrator', () => {
    db.switchPath(DEFAULT_DB_PATH)
    insertRow('users', { id: 'helper', company_id: COMPANY, status: 'SUSPENDED' })
    const clean = (input: string, ...options: string[]) => {
      const args = ['scripts/clean.ts', '--keep-company', COMPANY, ...options]
      const { stdout } = spawnSync(process.execPath, args, { input })
      const users = db.all('SELECT id FROM users WHERE company_id = ? ORDER BY id', COMPANY)
      return { output: String(stdout), users: users.map(({ id }) => id) }
    }
    const { output, users } = clean('')
    assert.deepEqual(users, ['helper', ADMIN])
    const [, backup = ''] = /Safety backup \(clean\): (.+)/.exec(output) ?? []
    assert.ok(validateBackupFile(backup).valid)
    for (const [answer, left] of [
      ['', ['helper', ADMIN]],
      ['no\n', ['helper', ADMIN]],
      ['yes\n', ['helper']],
    ] as const) {
      const asked = clean(answer, '--keep-user', 'helper')
      assert.match(asked.output, /None of the kept users is an active administrator/)
      assert.deepEqual(asked.users, left)
    }
  })
})
