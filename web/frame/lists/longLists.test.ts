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

/**
 * The number of invoices transferred since it was last reset, and a callback that runs before the next answer
 * is returned.
 */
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

/** Differs in each test, so that no test gets rows cached by an earlier one. */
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

/** The answer for a client that does not request parts. */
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
      // One day has more invoices than one part holds.
      const day = i < 4400 ? `2026-0${1 + (i % 9)}-${10 + (i % 17)}` : '2026-05-05'
      addInvoice(`sinv_${i}`, day)
    }
  })
  sent = 0
})

it('loads the latest rows first, and all rows on request', async () => {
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

it('transfers only changed rows of a completely loaded list', async () => {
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

it('continues after a lost part without repeating the others', async () => {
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

it('starts again if the company has switched to another year', async () => {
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

it('sorts rows without a date last', async () => {
  clearCalendar()
  addInvoice('undated', null)
  const whole = await wholeList()
  assert.deepEqual([whole.length, (whole.at(-1) as { id: string }).id], [5001, 'undated'])
  assert.deepEqual((await rowsFrom(loadList('sales-invoices', Infinity))).rows, whole)
})

it('loads all rows for an export even if the list is refreshed and its screen is left meanwhile', async () => {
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
