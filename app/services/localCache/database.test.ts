import assert from 'node:assert/strict'
import { join } from 'node:path'
import { it } from 'node:test'
import { appPaths } from '../../../src/db/paths.ts'
import { LocalDatabaseManager } from './database.ts'
import { checkLocalDbQuery, localDbQuery } from './query.ts'

process.env.QORVELIUM_LOCAL_DB_DIR = join(appPaths().home, 'cache', 'new')
const machine = { fingerprint: 'f1', hostname: 'PC', machineGuid: 'guid', volumeSerial: 'VOL' }
const open = (facts = {}) => new LocalDatabaseManager(() => ({ ...machine, ...facts }))
const database = open()

it('lets pages read the local database and nothing else', () => {
  const cases: [string, string, RegExp | undefined, RegExp | undefined][] = [
    ['get', ' select code, is_active from accounts where id = ?', undefined, undefined],
    ['all', 'SELECT 1;', /^Only single/, /^Multiple statement/],
    ['all', 'WITH a AS (SELECT 1) SELECT * FROM a', /^Only single/, /^Only SELECT/],
    ['all', "SELECT 'delete'", undefined, /^Prohibited SQL/],
    ['all', 'DROP TABLE accounts; SELECT 1', /^Only single/, /^Multiple statement/],
    ['run', 'SELECT 1', /^Only 'get'/, /^Unsupported method: run\. Only/],
    ['get', 'SELECT 1 FROM nowhere', undefined, /no such table/],
  ]
  for (const [method, sql, atPage, atHost] of cases) {
    for (const [refusal, ask] of [
      [atPage, () => checkLocalDbQuery(method, sql)],
      [atHost, () => localDbQuery(database, method, sql, ['acc_104'])],
    ] as const) {
      if (refusal) assert.throws(ask, { message: refusal }, sql)
      else assert.doesNotThrow(ask, sql)
    }
  }
  assert.deepEqual(localDbQuery(database, 'get', 'SELECT code FROM accounts WHERE id = ?', ['acc_104']), {
    code: '123',
  })
})

it('replaces a company and its users as a whole', () => {
  const company = { id: 'c1', name: 'مؤسسة "النيل"', status: 'ACTIVE', phone: '1' }
  database.saveCompanyMeta(company)
  database.saveCompanyMeta({ ...company, phone: undefined, currency: 'EGP' })
  assert.deepEqual(
    database.all('SELECT name, phone, currency FROM local_company_meta').map((row) => ({ ...row })),
    [{ name: company.name, phone: null, currency: 'EGP' }],
  )

  const user = (id: string, role_code: string, username: string | null = id) => ({
    id,
    name: id,
    username,
    status: 'ACTIVE',
    role_code,
  })
  database.saveUsersCache('c1', [user('b', 'SALES'), user('a', 'HR'), user('b', 'HR')])
  assert.throws(() => database.saveUsersCache('c1', [user('z', 'HR'), user('y', 'HR', null)]))
  const cached = database.getUsersCache('c1').map(({ id, role_code }) => [id, role_code])
  assert.deepEqual(cached, [
    ['a', 'HR'],
    ['b', 'SALES'],
  ])
})

it('a wipe deletes everything except the record of processed commands, or nothing at all', () => {
  database.exec(`CREATE TABLE local_processed_commands (id TEXT); INSERT INTO local_processed_commands VALUES ('o');
    CREATE TRIGGER held BEFORE DELETE ON accounts BEGIN SELECT RAISE(ABORT, 'held'); END`)
  assert.equal(database.wipeCompanyAccountingData('c1'), false)
  assert.equal(database.getUsersCache('c1').length, 2)

  database.exec('DROP TRIGGER held; DROP TABLE expenses')
  assert.equal(database.wipeCompanyAccountingData('c1'), true)
  assert.equal(database.getUsersCache('c1').length, 0)
  assert.equal(database.all('SELECT 1 FROM accounts').length, 0)
  assert.equal(database.all('SELECT 1 FROM local_processed_commands').length, 1)
  assert.equal(open().all('SELECT 1 FROM accounts').length, 12)
})

it('posting a local entry changes the balances, and cancelling it restores them', () => {
  const books = open()
  const balances = () =>
    books.all('SELECT balance FROM accounts WHERE id < ? ORDER BY id', 'acc_103').map((row) => row.balance)
  books.exec(`INSERT INTO journal_entries (id, entry_number, date, description) VALUES ('e', 'JE-1', '2026-03-15', 'x');
    INSERT INTO journal_lines (id, entry_id, account_id, debit) VALUES ('1', 'e', 'acc_101', 70.5)`)
  assert.throws(() => books.postJournalEntry('e'), /على الأقل/)
  books.exec("INSERT INTO journal_lines (id, entry_id, account_id, credit) VALUES ('2', 'e', 'acc_102', 70)")
  assert.throws(() => books.postJournalEntry('e'), /إجمالي المدين: 70\.5، إجمالي الدائن: 70$/)
  books.run("UPDATE journal_lines SET credit = 70.5 WHERE id = '2'")
  books.postJournalEntry('e')
  assert.deepEqual(balances(), [70.5, -70.5])
  assert.throws(() => books.deleteJournalEntry('e'), /POSTED/)
  books.cancelJournalEntry('e')
  assert.deepEqual(balances(), [0, 0])
  books.deleteJournalEntry('e')
  assert.equal(books.get('SELECT 1 FROM journal_lines'), undefined)
})

it('decrypts a value only on the machine that has encrypted it', () => {
  const sealed = database.encryptData('سر')
  assert.equal(open().decryptData(sealed).toString(), 'سر')
  assert.throws(() => open({ volumeSerial: 'OTHER' }).decryptData(sealed))
})
