/** Whatever a workshop does that also trades: its goods are worth what its inventory accounts say. */
import assert from 'node:assert/strict'
import { it } from 'node:test'
import { db } from '../src/db/connections.ts'
import { ACTS, assertWorthAgrees, setUpNextYear, work, writeJanuaryEarly } from './shelves.ts'

it('January is refused while its year is missing, and last year is put right', async () => {
  const done = await work(250)
  for (const name of ['voided sale', 'cancelled order', 'new cost']) assert.ok(done.has(name), name)
  for (const [table, day] of Object.entries({ journal_entries: 'date', stock_moves: 'move_date' }))
    assert.equal(db.get(`SELECT 1 FROM ${table} WHERE ${day} > '2026-12-31'`), undefined, table)
})

it('what earlier versions have written in January goes over to its year when that is set up', () => {
  writeJanuaryEarly(100)
  setUpNextYear()
  assertWorthAgrees()
})

it('after each act of two years shelves and accounts say the same, and turning between them changes nothing', async () => {
  const done = await work(400)
  for (const name of Object.keys(ACTS)) assert.ok((done.get(name) ?? 0) > 1, `Hardly ever ${name}`)
})
