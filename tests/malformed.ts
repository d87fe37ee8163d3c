/**
 * Sends malformed requests to every route. Each must be refused with a readable message, without revealing or
 * changing data of another company.
 */
import assert from 'node:assert/strict'
import { before, it } from 'node:test'
import type { api } from '../src/api.ts'
import { ADMIN_KEYS } from '../src/backoffice/keys.ts'
import { platformInquiriesDb } from '../src/db/central.ts'
import { insertRow } from '../src/db/rows.ts'
import { bodyWith, INVALID_DATE, INVALID_NUMBER, type SignedIn, sendChecked } from './checkedRequests.ts'
import { pathWithId } from './companyRoutes.ts'
import { ADMIN, COMPANY, OTHER_COMPANY, PLATFORM_ADMIN, signIn } from './harness.ts'
import {
  filledId,
  fillTables,
  findCrossReferences,
  otherCompanyIds,
  pathWithOwnRecord,
  readOtherCompanyRows,
  referencesToOther,
  referredTables,
} from './otherCompany.ts'

/** 60,000 bytes: the database refuses search patterns of more than 50,000. */
const LONG = 'ض'.repeat(30_000)
const INVALID_IDS = ['null', '%00', '1e999', encodeURIComponent(LONG.slice(0, 1000))]

const MALFORMED_BODIES = [
  // First, because a later request may end the session, and anonymous requests may not be this long.
  bodyWith(LONG),
  'null',
  '[]',
  '"text"',
  '{"broken',
  bodyWith(null),
  bodyWith([null, [], {}]),
  bodyWith({ id: {} }),
  bodyWith('\u0000'),
  INVALID_DATE,
  INVALID_NUMBER,
  bodyWith(-1),
  bodyWith('?').replaceAll('"?"', '1e999'),
]

/** An otherwise valid body. It refers to rows of the other company in the given tables. */
function bodyReferringTo(otherTables: readonly string[]): string {
  const references = referencesToOther(otherTables)
  const lines = [{ debit: 5 }, { credit: 5 }].map((side) => ({ ...references, ...side, quantity: 1 }))
  const values = { name: 'x', description: 'x', reason: 'x', date: '2026-03-15', amount: 5 }
  const ids = otherTables.length > 0 ? otherCompanyIds : []
  return JSON.stringify({ ...values, ...references, ids, lines, items: lines })
}

const OWN_BODY = bodyReferringTo([])
const FOREIGN_BODY = bodyReferringTo(referredTables)
/** One reference of each could be accepted, even if the first of several is refused. */
const FOREIGN_BODIES = referredTables.map((table) => bodyReferringTo([table]))

type Caller = Pick<SignedIn, 'seesAll'> & { userId: string }

const DELEGATED_ADMIN = 'user_delegate'

/**
 * Back office routes are called by an administrator with all rights, but for one company only, and by the
 * primary one.
 */
const callersOf = (prefix: string): Caller[] =>
  prefix === '/api/superadmin/'
    ? [{ userId: DELEGATED_ADMIN }, { userId: PLATFORM_ADMIN, seesAll: true }]
    : [{ userId: ADMIN }]

before(() => {
  const person = { name: 'ندى', username: 'nada', email: 'nada@platform.example', status: 'ACTIVE' }
  insertRow('users', { id: DELEGATED_ADMIN, ...person, is_super_admin: 1, company_access_scope: 'SELECTED' })
  insertRow('admin_company_assignments', { admin_id: DELEGATED_ADMIN, company_id: COMPANY })
  for (const permission_key of ADMIN_KEYS)
    insertRow('admin_permissions', { admin_id: DELEGATED_ADMIN, permission_key })
  // A route deletes the other company. After that, only this copy says to which company its audit entry
  // belongs.
  const act = { action: 'UPDATE', module: 'SUPER_ADMIN', entity_type: 'Platform' }
  const id = filledId(OTHER_COMPANY)
  insertRow('central_audit_logs', { id, company_id: OTHER_COMPANY, ...act }, platformInquiriesDb)
})

async function sendMalformed(caller: SignedIn, method: string, prefix: string, path: string): Promise<void> {
  const own = prefix + pathWithOwnRecord(path)
  const others = path.includes(':')
    ? [...INVALID_IDS, ...otherCompanyIds].map((id) => prefix + pathWithId(path, id))
    : []

  if (method === 'GET') {
    const queries = otherCompanyIds.map((id) => `?id=${id}&date=x&page=1e999&limit=-1`)
    queries.push('?page=1e308&limit=1e308&offset=1e308')
    const targets = [own, ...others, ...queries.map((query) => own + query)]
    // Requests that only read can run in parallel.
    for (let first = 0; first < targets.length; first += 16)
      await Promise.all(targets.slice(first, first + 16).map((target) => sendChecked(caller, method, target)))
    return
  }
  for (const body of MALFORMED_BODIES) await sendChecked(caller, method, own, body)
  const sendReferences = async (body: string) => {
    const answer = await sendChecked(caller, method, own, body)
    // Checked at once, because the next request may replace the references.
    assert.deepEqual(findCrossReferences(), [])
    return answer
  }
  // If the service answers both bodies alike, it reads no reference.
  if ((await sendReferences(FOREIGN_BODY)) !== (await sendReferences(OWN_BODY)))
    for (const body of FOREIGN_BODIES) await sendReferences(body)
  for (const target of others) await sendChecked(caller, method, target, FOREIGN_BODIES[0])
}

export function testMalformedRequests(sections: typeof api): void {
  for (const { prefix, routes } of sections) {
    for (const { methods, paths } of routes) {
      for (const { userId, seesAll } of callersOf(prefix)) {
        it(`are refused by ${methods.join(', ')} ${prefix}${paths.join(', ')} to ${userId}`, async () => {
          const caller = { token: signIn(userId), seesAll }
          // Restore what requests to earlier routes have deleted.
          fillTables()
          const before = readOtherCompanyRows()
          for (const method of methods)
            for (const path of paths) await sendMalformed(caller, method, prefix, path)
          if (!seesAll) assert.deepEqual(readOtherCompanyRows(), before)
          assert.deepEqual(findCrossReferences(), [])
        })
      }
    }
  }
}
