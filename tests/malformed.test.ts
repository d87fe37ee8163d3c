/**
 * Every route of the API, also those added tomorrow, is sent what no page would send. Each must answer with a
 * refusal that a user can read, tell nothing of a company that the caller is not of, and change nothing there. However
 * much it is sent, others are served meanwhile.
 */
import assert from 'node:assert/strict'
import { once } from 'node:events'
import { before, describe, it } from 'node:test'
import { api } from '../src/api.ts'
import { ADMIN_KEYS } from '../src/backoffice/keys.ts'
import { platformInquiriesDb } from '../src/db/central.ts'
import { db } from '../src/db/connections.ts'
import { insertRow } from '../src/db/rows.ts'
import { ADMIN, COMPANY, OTHER_COMPANY, PLATFORM_ADMIN, signIn, startServer } from './harness.ts'
import {
  companyTables,
  crossings,
  fillTables,
  ownPath,
  pathWith,
  strangeIds,
  strangeReferences,
  strangeRows,
} from './strangers.ts'

const LONG = 'ض'.repeat(100_000)
const NO_IDS = ['null', '%00', '1e999', encodeURIComponent(LONG.slice(0, 1000))]

/** Field names that many services read, so that bad values get past the first test for emptiness. */
const FIELDS = 'id name code date amount quantity status items lines password email reason'.split(' ')
const filled = (value: unknown) => JSON.stringify(Object.fromEntries(FIELDS.map((field) => [field, value])))

const NO_DAY = JSON.stringify(
  Object.fromEntries([...FIELDS, 'start_date', 'end_date'].map((field) => [field, '2026-02-30'])),
)

/** Half a number would be stored as another one. */
const NO_NUMBER = JSON.stringify({ amount: '7193,5', lines: [{ quantity: '7193,5' }] })

/** What is left of the two where a service has read them all the same. */
const WRONGLY_READ = /"\w*date":"2026-02-30"|:(7193|7193\.5|71935)[,}]/

const NONSENSE = [
  // First, since a request may end the session, and strangers may not send as much.
  filled(LONG),
  'null',
  '[]',
  '"text"',
  '{"broken',
  filled(null),
  filled([null, [], {}]),
  filled({ id: {} }),
  filled('\u0000'),
  NO_DAY,
  NO_NUMBER,
  filled(-1),
  filled('?').replaceAll('"?"', '1e999'),
]

/** Bodies that could be accepted, but for the row of the other company that they name. */
const STRANGE = strangeReferences.map((references) => {
  const lines = [{ debit: 5 }, { credit: 5 }].map((side) => ({ ...references, ...side, quantity: 1 }))
  const texts = { name: 'x', description: 'x', reason: 'x', date: '2026-03-15' }
  return JSON.stringify({ ...texts, ...references, ids: strangeIds, lines, items: lines })
})

const DATABASE_WORDING =
  /SQLITE|constraint failed|no such (table|column)|syntax error|datatype mismatch|value of a statement|undefined|\bat .+:\d+:\d+/i
const STRANGE_FACTS = [`"company_id":"${OTHER_COMPANY}"`, 'مؤسسة الدلتا']

const server = await startServer({ NODE_OPTIONS: '--import ./tests/longestWait.ts' })

interface Caller {
  userId: string
  /** Whether the other company is his business too. */
  seesAll?: true
}

const DELEGATE = 'user_delegate'

/** The back office is tried by somebody who may do everything there, but for one company only, and by his superior. */
const callersOf = (prefix: string): Caller[] =>
  prefix === '/api/superadmin/'
    ? [{ userId: DELEGATE }, { userId: PLATFORM_ADMIN, seesAll: true }]
    : [{ userId: ADMIN }]

before(() => {
  const person = { name: 'ندى', username: 'nada', email: 'nada@platform.example', status: 'ACTIVE' }
  insertRow('users', { id: DELEGATE, ...person, is_super_admin: 1, company_access_scope: 'SELECTED' })
  insertRow('admin_company_assignments', { admin_id: DELEGATE, company_id: COMPANY })
  for (const permission_key of ADMIN_KEYS)
    insertRow('admin_permissions', { admin_id: DELEGATE, permission_key })
  // Another route deletes the other company. Only by this copy does the log know then whose act that was.
  const act = { action: 'UPDATE', module: 'SUPER_ADMIN', entity_type: 'Platform' }
  const id = `${OTHER_COMPANY}_superadmin_audit_logs`
  insertRow('central_audit_logs', { id, company_id: OTHER_COMPANY, ...act }, platformInquiriesDb)
})

type SignedIn = Pick<Caller, 'seesAll'> & { token: string }

/** All that companies have, but for what is noted of requests. It is read again when anybody has written. */
const kept = { version: '', rows: '' }
function storedRows(): string {
  const version = JSON.stringify([db.get('PRAGMA data_version'), db.get('SELECT total_changes()')])
  if (version === kept.version) return kept.rows
  const tables = companyTables.filter((table) => !/audit|session/.test(table))
  const rows = JSON.stringify(tables.map((table) => db.all(`SELECT * FROM "${table}"`)))
  return Object.assign(kept, { version, rows }).rows
}

async function send(caller: SignedIn, method: string, path: string, body?: string): Promise<void> {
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

async function tryEverything(caller: SignedIn, method: string, prefix: string, path: string): Promise<void> {
  const own = prefix + ownPath(path)
  const others = path.includes(':') ? [...NO_IDS, ...strangeIds].map((id) => prefix + pathWith(path, id)) : []

  if (method === 'GET') {
    const queries = strangeIds.map((id) => `?id=${id}&date=x&page=1e999&limit=-1`)
    queries.push('?page=1e308&limit=1e308&offset=1e308')
    const targets = [own, ...others, ...queries.map((query) => own + query)]
    // What only reads needs no order.
    for (let first = 0; first < targets.length; first += 16)
      await Promise.all(targets.slice(first, first + 16).map((target) => send(caller, method, target)))
    return
  }
  for (const body of [...NONSENSE, ...STRANGE]) await send(caller, method, own, body)
  for (const target of others) await send(caller, method, target, STRANGE[0])
}

describe('malformed requests', () => {
  for (const { prefix, rows } of api) {
    for (const { methods, paths } of rows) {
      for (const { userId, seesAll } of callersOf(prefix)) {
        it(`are refused by ${methods.join(', ')} ${prefix}${paths.join(', ')} to ${userId}`, async () => {
          // What another route has deleted is there again.
          fillTables()
          const before = strangeRows()
          for (const method of methods)
            for (const path of paths)
              await tryEverything({ token: signIn(userId), seesAll }, method, prefix, path)
          if (!seesAll) assert.deepEqual(strangeRows(), before)
          assert.deepEqual(crossings(), [])
        })
      }
    }
  }
})

const KEPT = 'notes description reason details address email phone message value password'.split(' ')
const ACCEPTED = { name: 'x', code: 'x', date: '2026-03-15', type: 'x', amount: 5, quantity: 1 }
const DEEP = `${'['.repeat(90)}${']'.repeat(90)}`

const times = <Item>(count: number, item: (i: number) => Item) =>
  Array.from({ length: count }, (_, i) => item(i))

/** As much as a caller may send at once: many fields, lists with an endless name and lists in lists, and long texts. */
function endless(mostBytes: number): string {
  const fields = times(900, (i) => [`${i}_price`, '1'.repeat(mostBytes / 4000)])
  const list = [
    `{"${'_'.repeat(mostBytes / 10)}":"x"}`,
    ...times(Math.min(300, mostBytes / 4000), () => DEEP),
  ]
  const lists = ['lines', 'items', 'ids'].map((field) => `"${field}":[${list}]`)
  const start = `${JSON.stringify({ ...ACCEPTED, ...Object.fromEntries(fields) }).slice(0, -1)},${lists}`
  const length = (mostBytes - start.length) / KEPT.length - 20
  return `${start},${KEPT.map((field) => `"${field}":"${'_'.repeat(length)}"`)}}`
}

const STRANGERS_BYTES = 64 * 1024
const OF_STRANGERS = [`{"${'_'.repeat(STRANGERS_BYTES - 10)}":"x"}`, endless(STRANGERS_BYTES)]
const OF_KNOWN = endless(10 * 1024 * 1024)

async function longestWait(): Promise<number> {
  server.process.send('longest wait')
  const [{ longest }] = await once(server.process, 'message')
  return longest
}

describe('endless requests', () => {
  for (const { prefix, rows } of api)
    for (const { methods, paths } of rows)
      for (const method of methods.filter((one) => one !== 'GET'))
        it(`keep nobody waiting at ${method} ${prefix}${paths[0]}`, async () => {
          fillTables()
          const path = prefix + ownPath(paths[0] ?? '')
          const token = signIn(prefix === '/api/superadmin/' ? PLATFORM_ADMIN : ADMIN)
          await longestWait()
          for (const body of OF_STRANGERS) await send({ token: 'none' }, method, path, body)
          await send({ token, seesAll: true }, method, path, OF_KNOWN)
          const longest = await longestWait()
          assert.ok(longest < 1000, `Others wait for ${Math.round(longest)} ms.`)
        })
})
