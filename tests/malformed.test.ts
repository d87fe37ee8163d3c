/**
 * Every route of the API, also those added tomorrow, is sent what no page would send. Each must answer with a
 * refusal that a user can read, and nothing may change in a company that the caller does not belong to.
 */
import assert from 'node:assert/strict'
import { before, describe, it } from 'node:test'
import { api } from '../src/api.ts'
import { db } from '../src/db/connections.ts'
import {
  ADMIN,
  COMPANY,
  OTHER_COMPANY,
  PLATFORM_ADMIN,
  signIn,
  startServer,
  type TestServer,
} from './harness.ts'

const LONG = 'ض'.repeat(100_000)
const LONG_ID = encodeURIComponent(LONG.slice(0, 1000))
const DATABASE_WORDING =
  /SQLITE|constraint failed|no such (table|column)|syntax error|datatype mismatch|can only bind|undefined|\bat .+:\d+:\d+/i

/** Field names that many services read, so that bad values get past the first test for emptiness. */
const FIELDS = [
  'id',
  'name',
  'code',
  'date',
  'amount',
  'quantity',
  'status',
  'items',
  'lines',
  'password',
  'email',
]
const filled = (value: unknown) => JSON.stringify(Object.fromEntries(FIELDS.map((field) => [field, value])))

const BODIES = [
  'null',
  '[]',
  '"text"',
  '{"broken',
  filled(null),
  filled([null, [], {}]),
  filled({ id: {} }),
  filled(LONG),
  filled('\u0000'),
  filled('2026-02-30'),
  filled(-1),
  filled('?').replaceAll('"?"', '1e999'),
]

let server: TestServer
let foreignIds: string[]

/** All that belongs to the other company, by table. */
function foreignRows(): Record<string, string> {
  return Object.fromEntries(companyTables().map((table) => [table, JSON.stringify(rowsOf(table))]))
}

function companyTables(): string[] {
  return db
    .all<{ name: string }>("SELECT name FROM sqlite_schema WHERE type = 'table' ORDER BY name")
    .map(({ name }) => name)
    .filter(
      (table) => db.all(`SELECT 1 FROM pragma_table_info(?) WHERE name = 'company_id'`, table).length > 0,
    )
}

function rowsOf(table: string): { id?: string }[] {
  return db.all(`SELECT * FROM "${table}" WHERE company_id = ? ORDER BY rowid`, OTHER_COMPANY)
}

before(async () => {
  server = await startServer()
  foreignIds = companyTables().flatMap((table) => rowsOf(table)[0]?.id ?? [])
})

interface Reference {
  child: string
  column: string
  parent: string
}

/** The columns by which rows of a company name others of it. */
function references(): Reference[] {
  return companyTables().flatMap((child) =>
    db
      .all<Reference>('SELECT "from" AS column, "table" AS parent FROM pragma_foreign_key_list(?)', child)
      .filter(({ parent }) => companyTables().includes(parent))
      .map((reference) => ({ ...reference, child })),
  )
}

/** A body that names rows of the other company wherever a row could name one. */
function strangersBody(): string {
  const named = references().map(({ column, parent }) => [column, rowsOf(parent)[0]?.id])
  return JSON.stringify({ name: 'x', reason: 'x', ...Object.fromEntries(named.filter(([, id]) => id)) })
}

/** Where a row of the caller's company now refers to one of the other company. */
function leaks(): string[] {
  return references()
    .filter(({ child, column, parent }) =>
      db.get(
        `SELECT 1 FROM "${child}" own JOIN "${parent}" theirs ON theirs.id = own."${column}"
         WHERE own.company_id = ? AND theirs.company_id = ?`,
        COMPANY,
        OTHER_COMPANY,
      ),
    )
    .map(({ child, column }) => `${child}.${column}`)
}

/** A row of the caller's own company that a path such as `journal-entries/:id` can mean, so that bodies are read. */
function ownRow(path: string): string | undefined {
  const table = path.split('/')[0]?.replaceAll('-', '_') ?? ''
  if (!companyTables().includes(table)) return undefined
  const row = db.get<{ id: string }>(
    `SELECT id FROM "${table}" WHERE company_id = ? AND id <> ?`,
    COMPANY,
    ADMIN,
  )
  return row?.id
}

async function send(method: string, path: string, body: string | undefined, token: string): Promise<void> {
  const what = `${method} ${path.slice(0, 80)} ${body?.slice(0, 80) ?? ''}`
  const response = await fetch(server.url + path, {
    method,
    body,
    headers: { Authorization: `Bearer ${token}`, 'Content-Type': 'application/json' },
  })
  assert.ok(response.status < 500, `${what} answers ${response.status}`)
  if (!response.headers.get('content-type')?.startsWith('application/json')) {
    await response.body?.cancel()
    return
  }
  const envelope = await response.json()
  assert.equal(typeof envelope.success, 'boolean', what)
  if (envelope.success) return
  assert.equal(typeof envelope.message, 'string', what)
  assert.doesNotMatch(envelope.message, DATABASE_WORDING, what)
}

describe('malformed requests', () => {
  for (const { prefix, rows } of api) {
    const userId = prefix === '/api/superadmin/' ? PLATFORM_ADMIN : ADMIN
    for (const { methods, paths } of rows) {
      it(`are refused by ${methods.join(', ')} ${prefix}${paths.join(', ')}`, async () => {
        const token = signIn(userId)
        const before = foreignRows()
        const hasId = /:\w/.test(paths.join())
        const strangeIds = hasId ? ['null', '%00', '1e999', LONG_ID, ...foreignIds] : []
        for (const method of methods) {
          const bodies = method === 'GET' ? [undefined] : [...BODIES, strangersBody()]
          for (const path of paths) {
            const ownId = ownRow(path) ?? 'none'
            for (const id of [ownId, ...strangeIds]) {
              const target = prefix + path.replace(/\((\w+)\|[^)]*\)/g, '$1').replace(/:\w+/g, id)
              for (const body of id === ownId ? bodies : bodies.slice(-1))
                await send(method, target, body, token)
              if (method === 'GET')
                await send(method, `${target}?id=${id}&date=x&page=1e999&limit=-1`, undefined, token)
            }
          }
        }
        assert.deepEqual(foreignRows(), before)
        assert.deepEqual(leaks(), [])
      })
    }
  }
})
