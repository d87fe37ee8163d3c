import assert from 'node:assert/strict'
import { after, before, beforeEach, it } from 'node:test'
import { db } from '../../../src/db/connections.ts'
import { insertRow } from '../../../src/db/rows.ts'
import { addYear, clearCalendar } from '../../../tests/fiscal.ts'
import { ADMIN, COMPANY, startServer, tokenOf } from '../../../tests/harness.ts'
import { latest } from '../../kit/index.ts'
import { extendList, loadList, loadTotals } from './loading.ts'

const server = await startServer()
const ask = globalThis.fetch
after(() => Object.assign(globalThis, { fetch: ask }))
Object.defineProperty(globalThis, 'localStorage', { value: { getItem: () => null } })

/** How many invoices were on their way since the last question, and what happens before the next answer. */
let sent = 0
let meanwhile: (() => unknown) | undefined
globalThis.fetch = async (path, init) => {
  const headers = { ...init?.headers, Authorization: `Bearer ${tokenOf(ADMIN)}` }
  const answer = await ask(new URL(String(path), server.url), { ...init, headers })
  sent += (await answer.clone().text()).split('"company_id"').length - 1
  const event = meanwhile
  meanwhile = undefined
  event?.()
  return answer
}

/** Tells the invoices of one test from those of the others, whose lists are still remembered. */
let notes = 0

const addInvoice = (id: string, invoice_date: string | null) =>
  insertRow('sales_invoices', {
    id,
    company_id: COMPANY,
    invoice_number: id,
    invoice_date,
    status: 'POSTED',
    notes,
  })

/** What a caller gets who knows nothing of parts. */
const wholeList = async () => (await server.api<object[]>('GET', 'tenant/sales-invoices')).data

async function rowsFrom(load: ReturnType<typeof loadList>) {
  const answer = await load
  assert.ok(answer.ok)
  return answer.data
}

before(() => {
  clearCalendar()
  addYear(2026, { is_active: 1 })
})

beforeEach(() => {
  notes++
  db.transaction(() => {
    db.run('DELETE FROM sales_invoices')
    for (let i = 0; i < 5000; i++) {
      // One day has more invoices than are read at once.
      const day = i < 4400 ? `2026-0${1 + (i % 9)}-${10 + (i % 17)}` : '2026-05-05'
      addInvoice(`sinv_${i}`, day)
    }
  })
  sent = 0
})

it('a long list opens with its latest rows, and has all of them for whoever asks', async () => {
  const whole = await wholeList()
  sent = 0
  const latest = await rowsFrom(loadList('sales-invoices'))
  assert.deepEqual([latest.isWhole, latest.rows], [false, whole.slice(0, latest.rows.length)])
  assert.ok(latest.rows.length >= 600 && latest.rows.length < 1000, `${latest.rows.length}`)
  const totals = await loadTotals('sales-invoices')
  assert.equal(totals.ok && totals.data.count, 5000)
  assert.deepEqual(await rowsFrom(extendList('sales-invoices')), { rows: whole, isWhole: true })
  assert.equal(sent, 5000)
})

it('what changes in a list that is there as a whole arrives, and nothing else is on its way', async () => {
  await rowsFrom(loadList('sales-invoices', Infinity))
  const changes: [change: () => unknown, mostSent: number][] = [
    [() => db.run("UPDATE sales_invoices SET status = 'VOID' WHERE id = 'sinv_0'"), 1],
    [() => addInvoice('new', '2026-12-01'), 3],
    [() => db.run("DELETE FROM sales_invoices WHERE id = 'sinv_4999'"), 3],
    [() => db.run("UPDATE sales_invoices SET invoice_date = '2026-12-02' WHERE id = 'sinv_1'"), 3],
  ]
  for (const [i, [change, mostSent]] of changes.entries()) {
    change()
    sent = 0
    const { rows } = await rowsFrom(loadList('sales-invoices', Infinity))
    assert.ok(sent <= mostSent, `${i}: ${sent}`)
    assert.deepEqual(rows, await wholeList(), `${i}`)
  }
})

it('a lost part is asked for again, and only what had not arrived', async () => {
  await rowsFrom(loadList('sales-invoices'))
  const working = globalThis.fetch
  meanwhile = () => {
    globalThis.fetch = () => Promise.reject(new TypeError('cut'))
  }
  const broken = await extendList('sales-invoices')
  assert.equal(broken.ok, false)
  globalThis.fetch = working
  const { rows, isWhole } = await rowsFrom(extendList('sales-invoices'))
  assert.deepEqual([rows, isWhole, sent], [await wholeList(), true, 5000])
})

it('a list of another year does not go on where that of the first has been', async () => {
  addYear(2025)
  addInvoice('old', '2025-03-01')
  await rowsFrom(loadList('sales-invoices'))
  const view = (year: string) =>
    db.run('UPDATE fiscal_years SET is_active = (id = ?) WHERE company_id = ?', year, COMPANY)
  view('fy_2025')
  const { rows } = await rowsFrom(extendList('sales-invoices'))
  assert.deepEqual(rows, await wholeList())
  assert.equal(rows.length, 1)
  view('fy_2026')
})

it('rows without a date come last', async () => {
  clearCalendar()
  addInvoice('undated', null)
  const whole = await wholeList()
  assert.deepEqual([whole.length, (whole.at(-1) as { id: string }).id], [5001, 'undated'])
  assert.deepEqual((await rowsFrom(loadList('sales-invoices', Infinity))).rows, whole)
})

it('what is to be exported comes whole, also when the list was refreshed meanwhile and its screen was left', async () => {
  const whole = await wholeList()
  const screen = {}
  await rowsFrom(loadList('sales-invoices'))
  meanwhile = () => {
    latest(screen)
    void loadList('sales-invoices')
    latest(screen)
  }
  assert.deepEqual(await rowsFrom(extendList('sales-invoices')), { rows: whole, isWhole: true })
})
