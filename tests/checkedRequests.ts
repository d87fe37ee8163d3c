/**
 * Sends requests to the API, and asserts that each response is readable and reveals nothing of another
 * company.
 */
import assert from 'node:assert/strict'
import { isDeepStrictEqual } from 'node:util'
import { OTHER_COMPANY, startServer } from './harness.ts'
import { companyTables, rowsReader } from './otherCompany.ts'

/** Fields that many services read, so that bad values get past checks for missing ones. */
const FIELDS = 'id name code date amount quantity status items lines password email reason'.split(' ')
export const bodyWith = (value: unknown) =>
  JSON.stringify(Object.fromEntries(FIELDS.map((field) => [field, value])))

export const INVALID_DATE = JSON.stringify(
  Object.fromEntries([...FIELDS, 'start_date', 'end_date'].map((field) => [field, '2026-02-30'])),
)

/** If a service parsed only a part of this text, it would store another number. */
export const INVALID_NUMBER = JSON.stringify({ amount: '7193,5', lines: [{ quantity: '7193,5' }] })

/** What a service would have stored if it had accepted the invalid date or number. */
const WRONGLY_READ = /"\w*date":"2026-02-30"|:(7193|7193\.5|71935)(\.0)?[,}]/

const DATABASE_WORDING =
  /SQLITE|constraint failed|no such (table|column)|syntax error|datatype mismatch|value of a statement|undefined|\bat .+:\d+:\d+/i
const OTHER_COMPANY_FACTS = [`"company_id":"${OTHER_COMPANY}"`, 'مؤسسة الدلتا']

export const server = await startServer({ NODE_OPTIONS: '--import ./tests/longestWait.ts' })

export interface SignedIn {
  token: string
  /** Whether the caller may also see the other company. */
  seesAll?: true
}

/** All rows of companies, except for logs, sessions and notifications, which any request may add. */
const storedRows = rowsReader(companyTables.filter((table) => !/audit|session|notification/.test(table)))

const { Agent, request } = process.getBuiltinModule('node:http')
const agent = new Agent({ keepAlive: true })

interface Reply {
  status: number
  /** Missing if the response is not JSON, but a file or an endless stream. */
  text?: string
}

/** Encoded bodies, because the same ones are sent to many routes. */
const bytesOf = new Map<string, Buffer>()

/**
 * Uses the HTTP client of Node, because `fetch` takes three times as long for tens of thousands of requests.
 */
function sendRequest({ token }: SignedIn, method: string, path: string, body = ''): Promise<Reply> {
  const bytes = bytesOf.get(body) ?? Buffer.from(body)
  bytesOf.set(body, bytes)
  const headers = {
    Authorization: `Bearer ${token}`,
    'Content-Type': 'application/json',
    'Content-Length': bytes.length,
  }
  return new Promise((resolve, reject) => {
    const outgoing = request(server.url + path, { method, headers, agent }, (answer) => {
      const status = answer.statusCode ?? 0
      if (!answer.headers['content-type']?.startsWith('application/json')) {
        answer.destroy()
        resolve({ status })
        return
      }
      let text = ''
      answer.setEncoding('utf8').on('data', (piece) => {
        text += piece
      })
      answer.on('end', () => resolve({ status, text })).on('error', reject)
    })
    outgoing.on('error', reject).end(bytes)
  })
}

/** Returns status and message. */
export async function sendChecked(
  caller: SignedIn,
  method: string,
  path: string,
  body?: string,
): Promise<string> {
  const what = `${method} ${path.slice(0, 80)} ${body?.slice(0, 80) ?? ''}`
  const isInvalid = body === INVALID_DATE || body === INVALID_NUMBER
  const before = isInvalid && storedRows()
  const { status, text } = await sendRequest(caller, method, path, body)
  // A failed backup answers with status 500 and a message for users, which a defect does not have.
  const mayFail = path.startsWith('/api/storage/backup')
  assert.ok(status < 500 || mayFail, `${what} answers ${status}`)
  if (text === undefined) return String(status)
  for (const fact of caller.seesAll ? [] : OTHER_COMPANY_FACTS)
    assert.ok(!text.includes(fact), `${what} reveals the other company`)
  const { success, error, message = error, code } = JSON.parse(text)
  assert.equal(typeof success, 'boolean', what)
  assert.notEqual(code, 'INTERNAL_ERROR', what)
  // A service may ignore a field. If it reads the invalid value, it must refuse it before writing anything.
  if (isInvalid && success) assert.doesNotMatch(Object.values(storedRows()).join(), WRONGLY_READ, what)
  if (isInvalid && !success)
    assert.ok(isDeepStrictEqual(storedRows(), before), `${what} was refused but has written something`)
  if (!success) {
    assert.equal(typeof message, 'string', what)
    assert.doesNotMatch(message, DATABASE_WORDING, what)
  }
  return `${status} ${message}`
}
