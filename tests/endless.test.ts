/**
 * No request, however large, may block the server for other clients. All routes are tried, so new ones are
 * covered too.
 */
import assert from 'node:assert/strict'
import { once } from 'node:events'
import { describe, it } from 'node:test'
import { api } from '../src/api.ts'
import { ADMIN, PLATFORM_ADMIN, signIn } from './harness.ts'
import { send, server } from './strangeRequests.ts'
import { fillTables, ownPath } from './strangers.ts'

const KEPT = 'notes description reason details address email phone message value password'.split(' ')
const ACCEPTED = { name: 'x', code: 'x', date: '2026-03-15', type: 'x', amount: 5, quantity: 1 }
const DEEP = `${'['.repeat(90)}${']'.repeat(90)}`

const times = <Item>(count: number, item: (i: number) => Item) =>
  Array.from({ length: count }, (_, i) => item(i))

/**
 * A body of the maximum size, with everything that is slow to process: many fields, lists with very long
 * names, deeply nested lists, and long texts.
 */
function endless(mostBytes: number): string {
  // Fractions are cut off by repeat and Array.from: 65536 / 4000 gives texts of 16 digits, and 10
  // MiB gives 2621.
  const fields = times(900, (i) => [`${i}_price`, '1'.repeat(mostBytes / 4000)])
  const list = [
    `{"${'_'.repeat(mostBytes / 10)}":"x"}`,
    ...times(Math.min(300, mostBytes / 4000), () => DEEP),
  ]
  const lists = ['lines', 'items', 'ids'].map((field) => `"${field}":[${list}]`)
  // Without its closing brace the object can take more fields. Arrays in a template are joined
  // with commas, so the result stays valid JSON.
  const start = `${JSON.stringify({ ...ACCEPTED, ...Object.fromEntries(fields) }).slice(0, -1)},${lists}`
  // Shares the rest among the ten texts. The 20 characters cover a field's name, quotes, colon and
  // comma, at most 17 for "description", so the body stays just below the maximum. Characters
  // count as bytes here, so the body has to be plain ASCII.
  const length = (mostBytes - start.length) / KEPT.length - 20
  return `${start},${KEPT.map((field) => `"${field}":"${'_'.repeat(length)}"`)}}`
}

const STRANGERS_BYTES = 64 * 1024
/**
 * The first body is one field name: 65526 underscores and 8 other characters, two bytes below the
 * maximum.
 */
const OF_STRANGERS = [`{"${'_'.repeat(STRANGERS_BYTES - 10)}":"x"}`, endless(STRANGERS_BYTES)]
const OF_KNOWN = endless(10 * 1024 * 1024)

async function longestWait(): Promise<number> {
  server.process.send('longest wait')
  const [{ longest }] = await once(server.process, 'message')
  return longest
}

describe('very large requests', () => {
  for (const { prefix, rows } of api)
    for (const { methods, paths } of rows)
      for (const method of methods.filter((one) => one !== 'GET'))
        it(`do not block other requests at ${method} ${prefix}${paths[0]}`, async () => {
          fillTables()
          const path = prefix + ownPath(paths[0] ?? '')
          const token = signIn(prefix === '/api/superadmin/' ? PLATFORM_ADMIN : ADMIN)
          // This answer is dropped. The check at the end covers only the requests in between if
          // the server measures anew after each question.
          await longestWait()
          for (const body of OF_STRANGERS) await send({ token: 'none' }, method, path, body)
          await send({ token, seesAll: true }, method, path, OF_KNOWN)
          const longest = await longestWait()
          assert.ok(longest < 1000, `Other requests wait for ${Math.round(longest)} ms.`)
        })
})
