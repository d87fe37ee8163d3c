import assert from 'node:assert/strict'
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { after, it } from 'node:test'
import { COMPANY, ctxOf } from '../../tests/harness.ts'
import { db } from '../db/connections.ts'
import { LongList } from '../db/longList.ts'
import { endpoint } from './endpoint.ts'
import { Refusal } from './refusal.ts'

const services: Record<string, () => unknown> = {}
const server = createServer((req, res) => {
  void endpoint(() => services[req.url ?? '']?.())(Object.assign(ctxOf(), { req, res }))
}).listen(0, '127.0.0.1')
await once(server, 'listening')
after(() => server.close())

const ask = (path: string, headers = {}) =>
  fetch(`http://127.0.0.1:${(server.address() as AddressInfo).port}${path}`, { headers })

it('a response with thousands of rows equals the result of JSON.stringify, compressed and uncompressed', async () => {
  const rows = Array.from({ length: 20_000 }, (_, id) => ({ id, name: `صنف "${id}"`, none: undefined }))
  for (const data of [rows, { none: undefined, rows, few: [1, undefined] }, rows.slice(0, 400)]) {
    services['/rows'] = () => data
    const text = JSON.stringify({ success: true, message: 'Success', data })
    for (const packing of ['gzip', 'identity']) {
      const answer = await ask('/rows', { 'Accept-Encoding': packing })
      assert.equal(answer.headers.get('content-encoding') ?? 'identity', packing)
      assert.equal(await answer.text(), text)
    }
  }
})

it('a long list does not block other requests, and is never sent incomplete without an error', async () => {
  db.run(
    `WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 6000)
     INSERT INTO expenses (id, company_id, date) SELECT 'exp_' || i, ?, DATE('2026-01-01', i || ' days') FROM n`,
    COMPANY,
  )
  let parts = 0
  let onPart = (_part: number) => {}
  let isFound = true
  services['/short'] = () => parts
  services['/list'] = () =>
    new LongList({
      table: 'expenses',
      by: 'date',
      scope: { sql: 'company_id = ?', params: [COMPANY] },
      read: ({ sql, params }) => {
        onPart(++parts)
        return db.all(
          `SELECT id, PRINTF('%2000d', 1) AS text FROM expenses WHERE ${sql} AND ?`,
          ...params,
          isFound,
        )
      },
    })

  let passing: Promise<Response> | undefined
  onPart = (part) => {
    if (part === 1) passing = ask('/short')
  }
  // A search without matches takes as long as one with many.
  for (const found of [6000, 0]) {
    parts = 0
    const { data } = (await (await ask('/list')).json()) as { data: object[] }
    const passed = (await (await passing)?.json()) as { data: number }
    assert.deepEqual([data.length, parts], [found, 20])
    assert.ok(passed.data < parts, `The short request was only answered after part ${passed.data}.`)
    isFound = false
  }
  isFound = true

  parts = 0
  onPart = (part) => {
    if (part === 1) throw new Refusal('لا يمكن.')
  }
  assert.equal((await ask('/list')).status, 400)
  parts = 0
  onPart = (part) => {
    if (part === 5) throw new Error('a disk that cannot be read')
  }
  await assert.rejects(async () => (await ask('/list')).text())
})
