/** Sends the API what no page would send. Whatever it answers must be readable, and tell nothing of another company. */
import assert from 'node:assert/strict'
import { db } from '../src/db/connections.ts'
import { OTHER_COMPANY, startServer } from './harness.ts'
import { companyTables } from './strangers.ts'

/** Field names that many services read, so that bad values get past the first test for emptiness. */
const FIELDS = 'id name code date amount quantity status items lines password email reason'.split(' ')
export const filled = (value: unknown) =>
  JSON.stringify(Object.fromEntries(FIELDS.map((field) => [field, value])))

export const NO_DAY = JSON.stringify(
  Object.fromEntries([...FIELDS, 'start_date', 'end_date'].map((field) => [field, '2026-02-30'])),
)

/** Half a number would be stored as another one. */
export const NO_NUMBER = JSON.stringify({ amount: '7193,5', lines: [{ quantity: '7193,5' }] })

/** What is left of the two where a service has read them all the same. */
const WRONGLY_READ = /"\w*date":"2026-02-30"|:(7193|7193\.5|71935)[,}]/

const DATABASE_WORDING =
  /SQLITE|constraint failed|no such (table|column)|syntax error|datatype mismatch|value of a statement|undefined|\bat .+:\d+:\d+/i
const STRANGE_FACTS = [`"company_id":"${OTHER_COMPANY}"`, 'مؤسسة الدلتا']

export const server = await startServer({ NODE_OPTIONS: '--import ./tests/longestWait.ts' })

export interface SignedIn {
  token: string
  /** Whether the other company is his business too. */
  seesAll?: true
}

/** All that companies have, but for what is noted of requests, or by the bell meanwhile. It is read again when anybody has written. */
const kept = { version: '', rows: '' }
function storedRows(): string {
  const version = JSON.stringify([db.get('PRAGMA data_version'), db.get('SELECT total_changes()')])
  if (version === kept.version) return kept.rows
  const tables = companyTables.filter((table) => !/audit|session|notification/.test(table))
  const rows = JSON.stringify(tables.map((table) => db.all(`SELECT * FROM "${table}"`)))
  return Object.assign(kept, { version, rows }).rows
}

export async function send(caller: SignedIn, method: string, path: string, body?: string): Promise<void> {
  const what = `${method} ${path.slice(0, 80)} ${body?.slice(0, 80) ?? ''}`
  const isWrong = body === NO_DAY || body === NO_NUMBER
  const before = isWrong && storedRows()
  const response = await fetch(server.url + path, {
    method,
    body,
    headers: { Authorization: `Bearer ${caller.token}`, 'Content-Type': 'application/json' },
  })
  // A backup that fails is told of in words of its own, which a defect does not have.
  const mayFail = path.startsWith('/api/storage/backup')
  assert.ok(response.status < 500 || mayFail, `${what} answers ${response.status}`)
  if (!response.headers.get('content-type')?.startsWith('application/json')) {
    await response.body?.cancel()
    return
  }
  const text = await response.text()
  for (const fact of caller.seesAll ? [] : STRANGE_FACTS)
    assert.ok(!text.includes(fact), `${what} tells of another company`)
  const { success, error, message = error, code } = JSON.parse(text)
  assert.equal(typeof success, 'boolean', what)
  assert.notEqual(code, 'INTERNAL_ERROR', what)
  // It may leave out what it does not know, but refuses what it reads, and then before it writes.
  if (isWrong && success) assert.doesNotMatch(storedRows(), WRONGLY_READ, what)
  if (isWrong && !success) assert.ok(storedRows() === before, `${what} has written something and is refused`)
  if (success) return
  assert.equal(typeof message, 'string', what)
  assert.doesNotMatch(message, DATABASE_WORDING, what)
}
