import assert from 'node:assert/strict'
import { after, it } from 'node:test'
import { db } from '../../../src/db/connections.ts'
import { insertRow } from '../../../src/db/rows.ts'
import { ADMIN, COMPANY, startServer, tokenOf } from '../../../tests/harness.ts'
import { callApi } from '../../kit/api.ts'
import { loadList } from './loading.ts'

const server = await startServer()
const ask = globalThis.fetch
after(() => Object.assign(globalThis, { fetch: ask }))

Object.defineProperty(globalThis, 'localStorage', { value: { getItem: () => null } })

/** The text of the last response. */
let received = ''
globalThis.fetch = async (path, init) => {
  const headers = { ...init?.headers, Authorization: `Bearer ${tokenOf(ADMIN)}` }
  const answer = await ask(new URL(String(path), server.url), { ...init, headers })
  received = await answer.clone().text()
  return answer
}

const addCustomer = (id: string) => insertRow('customers', { id, company_id: COMPANY, name: `عميل ${id}` })

it('reloads a list completely while only changed rows are transferred', async () => {
  for (let i = 100; i < 400; i++) addCustomer(`c${i}`)
  const changes: [change: () => unknown, rowsSent: number][] = [
    [() => {}, 300],
    [() => {}, 0],
    [() => db.run(`DELETE FROM customers WHERE id IN ('c100', 'c250', 'c399')`), 0],
    [() => db.run(`UPDATE customers SET balance = 75 WHERE id = 'c200'`), 1],
    [() => addCustomer('a1'), 1],
    // The page no longer has the earlier version of this row, so it is sent again.
    [() => db.run(`UPDATE customers SET balance = 0 WHERE id = 'c200'`), 1],
    [() => db.run(`UPDATE customers SET name = 'أ' || id WHERE id > 'c390'`), 8],
    [() => db.run('DELETE FROM customers'), 0],
    [() => addCustomer('z1'), 1],
  ]
  for (const [i, [change, rowsSent]] of changes.entries()) {
    change()
    const answer = await loadList('customers')
    const sent = received.split('"company_id"').length - 1
    assert.deepEqual(
      answer.ok && answer.data.rows,
      (await server.api('GET', 'tenant/customers')).data,
      `${i}`,
    )
    assert.equal(sent, rowsSent, `${i}`)

    const offered = await callApi<object[]>('GET', 'tenant/customers')
    assert.deepEqual(offered.ok && offered.data, answer.ok && answer.data.rows, `${i}`)
    assert.doesNotMatch(received, /"company_id"/, 'a dialog uses the rows that the list has already loaded')
    if (offered.ok) offered.data.length = 0
  }
})
