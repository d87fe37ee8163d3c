/** Measures how long requests take while other users load large reports. */
import { Worker } from 'node:worker_threads'
import { reportTime } from '../../tests/bench.ts'
import { fillYear } from '../../tests/busyYear.ts'
import { COMPANY, startServer, tokenOf } from '../../tests/harness.ts'
import { reportResponseTimes } from '../../tests/responseTimes.ts'
import { insertRow } from '../db/rows.ts'

const ROUNDS = 3

fillYear()
const server = await startServer()
await reportResponseTimes(server)

/** A worker whose clients repeat their request endlessly and read at a limited speed. */
const CROWD = `
  const { get } = require('node:http')
  const { setTimeout: pause } = require('node:timers/promises')
  const { workerData } = require('node:worker_threads')
  async function ask({ path, token, bytesPerSecond }) {
    const headers = { Authorization: 'Bearer ' + token, 'Accept-Encoding': 'gzip' }
    while (true) {
      const answer = await new Promise((hear) => get(workerData + path, { headers, agent: false }, hear))
      for await (const part of answer) if (bytesPerSecond) await pause((1000 * part.length) / bytesPerSecond)
    }
  }
  require('node:worker_threads').parentPort.on('message', ask)`

/**
 * One client with a connection of 2 Mbit/s, five that print a sheet with few matches, and ten that load
 * the report of the year.
 */
const crowd = [
  { path: 'warehouse-movements', bytesPerSecond: 250_000 },
  ...Array<{ path: string }>(5).fill({ path: 'attendance/print?search=zzz' }),
  ...Array<{ path: string }>(10).fill({ path: 'warehouse-movements' }),
]
const people = new Worker(CROWD, { eval: true, workerData: `${server.url}/api/tenant/` })
for (const [i, request] of crowd.entries()) {
  const id = `user_crowd_${i}`
  insertRow('users', { id, company_id: COMPANY, name: id, username: id, email: id, status: 'ACTIVE' })
  insertRow('user_roles', { id, user_id: id, role_id: 'role_company_admin' })
  people.postMessage({ ...request, token: tokenOf(id) })
}

const INVOICE = {
  customer_id: 'cust_7',
  invoice_date: '2026-06-15',
  items: [{ product_id: 'prd_7', quantity: 1, unit_price: 10 }],
}
const ACTS = [
  { name: 'a dashboard', mostMs: 500, method: 'GET', path: 'dashboard' },
  { name: 'a saved invoice', mostMs: 500, method: 'POST', path: 'sales-invoices', body: INVOICE },
  {
    name: 'the report of a month',
    mostMs: 5000,
    method: 'GET',
    path: 'warehouse-movements?dateFrom=2026-01-01&dateTo=2026-01-31',
  },
]
for (const { name, mostMs, method, path, body } of ACTS) {
  const times: number[] = []
  for (let round = 0; round < 2 * ROUNDS; round++) {
    const start = performance.now()
    const { success, message } = await server.api(method, `tenant/${path}`, body)
    if (!success) throw new Error(message)
    times.push(performance.now() - start)
  }
  reportTime(`${name}, beside ${crowd.length} people with long readings`, times, mostMs)
}
await people.terminate()
await server.stop()
