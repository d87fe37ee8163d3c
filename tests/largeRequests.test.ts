/**
 * No request, however large, may block the server for other clients. All routes are tried, so new ones are
 * covered too.
 */
import assert from 'node:assert/strict'
import { once } from 'node:events'
import { describe, it } from 'node:test'
import { api } from '../src/api.ts'
import { sendChecked, server } from './checkedRequests.ts'
import { ADMIN, PLATFORM_ADMIN, signIn } from './harness.ts'
import { fillTables, pathWithOwnRecord } from './otherCompany.ts'

const TEXT_FIELDS = 'notes description reason details address email phone message value password'.split(' ')
const VALID_FIELDS = { name: 'x', code: 'x', date: '2026-03-15', type: 'x', amount: 5, quantity: 1 }
const NESTED_LIST = `${'['.repeat(90)}${']'.repeat(90)}`

const times = <Item>(count: number, item: (i: number) => Item) =>
  Array.from({ length: count }, (_, i) => item(i))

/**
 * A body of the maximum size, with everything that is slow to process: many fields, lists with very long
 * names, deeply nested lists, and long texts.
 */
function bodyOfSize(mostBytes: number): string {
  const fields = times(900, (i) => [`${i}_price`, '1'.repeat(mostBytes / 4000)])
  const list = [
    `{"${'_'.repeat(mostBytes / 10)}":"x"}`,
    ...times(Math.min(300, mostBytes / 4000), () => NESTED_LIST),
  ]
  const lists = ['lines', 'items', 'ids'].map((field) => `"${field}":[${list}]`)
  const start = `${JSON.stringify({ ...VALID_FIELDS, ...Object.fromEntries(fields) }).slice(0, -1)},${lists}`
  const length = (mostBytes - start.length) / TEXT_FIELDS.length - 20
  return `${start},${TEXT_FIELDS.map((field) => `"${field}":"${'_'.repeat(length)}"`)}}`
}

const ANONYMOUS_BYTES = 64 * 1024
const ANONYMOUS_BODIES = [`{"${'_'.repeat(ANONYMOUS_BYTES - 10)}":"x"}`, bodyOfSize(ANONYMOUS_BYTES)]
const SIGNED_IN_BODY = bodyOfSize(10 * 1024 * 1024)

async function longestWait(): Promise<number> {
  server.process.send('longest wait')
  const [{ longest }] = await once(server.process, 'message')
  return longest
}

describe('very large requests', () => {
  for (const { prefix, routes } of api)
    for (const { methods, paths } of routes)
      for (const method of methods.filter((one) => one !== 'GET'))
        it(`do not block other requests at ${method} ${prefix}${paths[0]}`, async () => {
          fillTables()
          const path = prefix + pathWithOwnRecord(paths[0] ?? '')
          const token = signIn(prefix === '/api/superadmin/' ? PLATFORM_ADMIN : ADMIN)
          await longestWait()
          for (const body of ANONYMOUS_BODIES) await sendChecked({ token: 'none' }, method, path, body)
          await sendChecked({ token, seesAll: true }, method, path, SIGNED_IN_BODY)
          const longest = await longestWait()
          assert.ok(longest < 1000, `Other requests wait for ${Math.round(longest)} ms.`)
        })
})
