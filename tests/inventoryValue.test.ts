/** During random business of a workshop, its inventory accounts always equal the value of its stock. */
import assert from 'node:assert/strict'
import { it } from 'node:test'
import { db } from '../src/db/connections.ts'
import {
  ACTIONS,
  assertStockValueAgrees,
  performRandomActions,
  postNextYearEarly,
  setUpNextYear,
} from './randomBusiness.ts'

it('documents of the next year are refused until it is set up', async () => {
  const done = await performRandomActions(250)
  for (const name of ['voided sale', 'cancelled order', 'new cost']) assert.ok(done.has(name), name)
  for (const [table, day] of Object.entries({ journal_entries: 'date', stock_moves: 'move_date' }))
    assert.equal(db.get(`SELECT 1 FROM ${table} WHERE ${day} > '2026-12-31'`), undefined, table)
})

it('setting up a year takes over the documents that earlier versions posted in advance', () => {
  postNextYearEarly(100)
  setUpNextYear()
  assertStockValueAgrees()
})

it('stock value and inventory accounts agree after each action in two years, and switching years changes nothing', async () => {
  const done = await performRandomActions(400)
  for (const name of Object.keys(ACTIONS)) assert.ok((done.get(name) ?? 0) > 1, `Too seldom: ${name}`)
})
