import { once } from 'node:events'
import { Worker } from 'node:worker_threads'
import { report } from './bench.ts'
import { ADMIN, type TestServer, tokenOf } from './harness.ts'

/** What screens ask for, by their paths below /api/tenant/. */
const SCREENS = [
  'customers',
  'accounts',
  'accounts/payment-eligible',
  'dashboard',
  'trial-balance',
  'general-ledger',
  'general-ledger?accountId=acc_nile_411000',
  'reports/trial-balance-statement',
  'reports/income-statement',
  'reports/balance-sheet',
  'reports/cash-flow',
  'reports/sales-customers',
  'reports/warehouse-movement',
  'costing/product-profitability',
  'attendance?sort_field=employee_name&sort_order=ASC',
  'journal-entries?limit=99999999',
  'manufacturing-reports/filter-options',
  // By their numbers in the catalogue.
  ...Array.from({ length: 15 }, (_, i) => `manufacturing-reports/${i + 1}`),
]
const LISTS = [
  'sales-invoices',
  'payments',
  'journal-entries',
  'stock-moves',
  'attendance',
  'production-orders',
  'audit-logs?limit=all',
]

const ROUNDS = 3
const LONGEST_WAIT_MS = 50
const FIRST_ROWS_MS = 500

/** What a page sends with a list, and a caller who knows nothing of parts. */
const AS_PAGE = { 'X-List-Version': 'none' }
const AS_PROGRAM = {}

/** Reads elsewhere, since whoever is busy with a long answer cannot say when another one has come. */
const READER = `
  const { parentPort, workerData } = require('node:worker_threads')
  parentPort.on('message', async ([path, headers]) => {
    const start = performance.now()
    const answer = await fetch(workerData.url + path, { headers: { ...workerData.headers, ...headers } })
    for await (const _ of answer.body) {}
    parentPort.postMessage(answer.ok ? performance.now() - start : answer.status + ' for ' + path)
  })`

/** Says how long others wait while somebody opens a screen, and how long he waits for the first rows of a long list. */
export async function reportWaits(server: TestServer): Promise<void> {
  const headers = { Authorization: `Bearer ${tokenOf(ADMIN)}` }
  const reader = new Worker(READER, { eval: true, workerData: { url: `${server.url}/api/tenant/`, headers } })

  async function read(path: string, headers: object): Promise<number> {
    reader.postMessage([path, headers])
    const [time] = await once(reader, 'message')
    if (typeof time === 'string') throw new Error(time)
    return time
  }

  /** How long the answer takes, and the longest that a short question has waited meanwhile. */
  async function open(path: string, headers: object): Promise<[time: number, wait: number]> {
    let isOpen = false
    const opening = read(path, headers).finally(() => {
      isOpen = true
    })
    let longest = 0
    while (!isOpen) {
      const start = performance.now()
      await (await fetch(`${server.url}/api/health`)).text()
      longest = Math.max(longest, performance.now() - start)
    }
    return [await opening, longest]
  }

  async function openings(path: string, headers: object): Promise<[times: number[], waits: number[]]> {
    await open(path, headers)
    const all: [number, number][] = []
    for (let round = 0; round < ROUNDS; round++) all.push(await open(path, headers))
    return [all.map(([time]) => time), all.map(([, wait]) => wait)]
  }

  for (const screen of SCREENS) {
    const [, waits] = await openings(screen, AS_PROGRAM)
    report(`${screen}: /api/health beside it`, waits, LONGEST_WAIT_MS)
  }
  for (const list of LISTS) {
    const [times, waits] = await openings(list, AS_PAGE)
    report(`${list}: the first rows`, times, FIRST_ROWS_MS)
    report(`${list}: /api/health beside them`, waits, LONGEST_WAIT_MS)
    const [, waitsBesideAll] = await openings(list, AS_PROGRAM)
    report(`${list}: /api/health beside the whole list`, waitsBesideAll, LONGEST_WAIT_MS)
  }
  await reader.terminate()
}
