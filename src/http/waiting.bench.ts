/** How long somebody else waits while a screen opens in a busy company: a server does one thing at a time. */
import { report } from '../../tests/bench.ts'
import { fillYear } from '../../tests/busyYear.ts'
import { ADMIN, startServer, tokenOf } from '../../tests/harness.ts'

/** What the screens ask for, by their paths below /api/tenant/. */
const SCREENS = [
  'customers',
  'accounts',
  'accounts/payment-eligible',
  'dashboard',
  'trial-balance',
  'general-ledger',
  'reports/trial-balance-statement',
  'reports/income-statement',
  'reports/balance-sheet',
  'reports/cash-flow',
]
const ROUNDS = 7

fillYear()
const { url, stop } = await startServer()
const headers = { Authorization: `Bearer ${tokenOf(ADMIN)}` }

async function load(path: string): Promise<void> {
  const answer = await fetch(`${url}/api/${path}`, { headers })
  if (!answer.ok) throw new Error(`${path} answers ${answer.status}`)
  await answer.arrayBuffer()
}

/** The longest that the server has kept a short question waiting until the screen was there. */
async function longestWait(path: string): Promise<number> {
  let isLoading = true
  const loaded = load(`tenant/${path}`).finally(() => {
    isLoading = false
  })
  let longest = 0
  while (isLoading) {
    const start = performance.now()
    await load('health')
    longest = Math.max(longest, performance.now() - start)
  }
  await loaded
  return longest
}

for (const path of SCREENS) {
  const times: number[] = []
  await longestWait(path)
  for (let round = 0; round < ROUNDS; round++) times.push(await longestWait(path))
  report(`Beside ${path}, others wait`, times, 50)
}
await stop()
