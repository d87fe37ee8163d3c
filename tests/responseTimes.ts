import { once } from 'node:events'
import { Worker } from 'node:worker_threads'
import { reportTime } from './bench.ts'
import { ADMIN, type TestServer, tokenOf } from './harness.ts'

/** The paths below /api/tenant/ that screens request. */
const SCREEN_PATHS = [
  'dashboard',
  'accounts',
  'accounts/payment-eligible',
  'chart-of-accounts',
  'opening-entries',
  'adjustment-entries',
  'trial-balance',
  'general-ledger',
  'general-ledger?accountId=acc_nile_411000',
  'customers',
  'suppliers',
  'products',
  'products/prd_1/opening-goods',
  'warehouses',
  'purchase-invoices',
  'sales-returns',
  'warehouse-movements?sumsOnly=true',
  'reports/trial-balance-statement',
  'reports/income-statement',
  'reports/balance-sheet',
  'reports/cash-flow',
  'reports/sales-customers',
  'reports/account-mappings',
  'costing/product-profitability',
  'attendance?sort_field=employee_name&sort_order=ASC',
  'journal-entries?limit=99999999',
  'manufacturing-reports/filter-options',
  // Manufacturing reports have numbers.
  ...Array.from({ length: 15 }, (_, i) => `manufacturing-reports/${i + 1}`),
]
/** Long lists. Pages request the latest rows first, other clients all rows. */
const LIST_PATHS = [
  'sales-invoices',
  'payments',
  'journal-entries',
  'stock-moves',
  'warehouse-movements/moves',
  'attendance',
  'production-orders',
  'audit-logs?limit=all',
]

const ROUNDS = 3
const LONGEST_WAIT_MS = 50
const FIRST_ROWS_MS = 500

/** The request headers of a page, which can handle lists in parts, and of any other client. */
const PAGE_HEADERS = { 'X-List-Version': 'none' }
const OTHER_HEADERS = {}

/** Reads responses in a worker, because reading a long one would delay the measurements in this thread. */
const READER = `
  const { parentPort, workerData } = require('node:worker_threads')
  parentPort.on('message', async ([path, headers]) => {
    const answer = await fetch(workerData.url + path, { headers: { ...workerData.headers, ...headers } })
    for await (const _ of answer.body) {}
    parentPort.postMessage(answer.ok ? '' : answer.status + ' for ' + path)
  })`

/** Reports how long a screen waits for its first rows, and how long other requests wait meanwhile. */
export async function reportResponseTimes(server: TestServer): Promise<void> {
  const headers = { Authorization: `Bearer ${tokenOf(ADMIN)}` }
  const reader = new Worker(READER, { eval: true, workerData: { url: `${server.url}/api/tenant/`, headers } })

  async function read(path: string, headers: object): Promise<number> {
    const begun = performance.now()
    reader.postMessage([path, headers])
    const [refusal] = await once(reader, 'message')
    if (refusal) throw new Error(refusal)
    return performance.now() - begun
  }

  /** The longest time that a short request takes while the server answers `path`. */
  async function measureWaitDuring(path: string, headers: object): Promise<number> {
    let isOpen = false
    const opening = read(path, headers).finally(() => {
      isOpen = true
    })
    let longest = 0
    while (!isOpen) {
      const begun = performance.now()
      await (await fetch(`${server.url}/api/health`)).text()
      longest = Math.max(longest, performance.now() - begun)
    }
    await opening
    return longest
  }

  async function measureRounds(measure: typeof read, path: string, headers: object): Promise<number[]> {
    await measure(path, headers)
    return Array.fromAsync({ length: ROUNDS }, () => measure(path, headers))
  }

  for (const path of [...SCREEN_PATHS, ...LIST_PATHS]) {
    reportTime(`${path}: the first rows`, await measureRounds(read, path, PAGE_HEADERS), FIRST_ROWS_MS)
    reportTime(
      `${path}: /api/health beside them`,
      await measureRounds(measureWaitDuring, path, PAGE_HEADERS),
      LONGEST_WAIT_MS,
    )
  }
  for (const list of [...LIST_PATHS, 'warehouse-movements'])
    reportTime(
      `${list}: /api/health beside all`,
      await measureRounds(measureWaitDuring, list, OTHER_HEADERS),
      LONGEST_WAIT_MS,
    )
  await reader.terminate()
}
