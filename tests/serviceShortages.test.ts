/**
 * Services have no stock, so no list may report a shortage of them. All lists are tried, so new ones are
 * covered too.
 */
import assert from 'node:assert/strict'
import { it } from 'node:test'
import { api } from '../src/api.ts'
import { insertRow } from '../src/db/rows.ts'
import { REPORTS } from '../src/manufacturing/reports/registry.ts'
import { assignWarehouse } from '../src/stock/products/productWarehouses.ts'
import { COMPANY, startServer } from './harness.ts'
import { addBill, addOrder, FLOUR, SALT, STORE } from './workshop.ts'

const BAKING = 'prd_baking'
const PREFIX = '/api/tenant/'

/** Codes and words for a shortage. */
const SHORTAGE = /OUT_OF_STOCK|LOW_STOCK|SHORTAGE|نفد|منخفض|انخفاض|عجز/

insertRow('products', {
  id: BAKING,
  company_id: COMPANY,
  name: 'خَبز',
  sku: 'خَبز',
  unit: 'piece',
  item_type: 'SERVICE',
  cost_price: 3,
  min_quantity: 9,
  reorder_point: 9,
})
for (const id of [BAKING, SALT]) assignWarehouse(STORE, COMPANY, id)
const recipe = addBill({
  items: [FLOUR, BAKING].map((rawMaterialId) => ({ rawMaterialId, quantity: 2 })),
})
const ids = [STORE, BAKING, recipe, addOrder(recipe, 10).id, ...REPORTS.map(({ key }) => key)]

const routes = api.find(({ prefix }) => prefix === PREFIX)?.routes ?? []
const asked = routes
  .filter(({ methods }) => methods.includes('GET'))
  .flatMap(({ paths }) => paths)
  .flatMap((path) => (path.includes(':') ? ids.map((id) => path.replace(/:\w+/g, id)) : path))

/** The records in a response, at any depth, that name a product and report a shortage. */
function findShortages(product: string, answer: unknown): object[] {
  if (typeof answer !== 'object' || answer === null) return []
  const own = Object.values(answer).filter((value) => typeof value === 'string')
  const reportsShortage =
    own.some((text) => text.includes(product)) && own.some((text) => SHORTAGE.test(text))
  return [
    ...(reportsShortage ? [answer] : []),
    ...Object.values(answer).flatMap((value) => findShortages(product, value)),
  ]
}

it('no list reports a shortage of a service', async () => {
  const server = await startServer()
  await server.api('POST', 'tenant/replenishment/generate')
  const found = new Map<string, string[]>()
  for (const path of asked) {
    const { data } = await server.api('GET', `tenant/${path}`)
    for (const product of [BAKING, 'خَبز', SALT])
      if (findShortages(product, data).length > 0) found.set(product, [...(found.get(product) ?? []), path])
  }
  assert.ok((found.get(SALT)?.length ?? 0) > 2, 'Shortages of goods must be reported.')
  found.delete(SALT)
  assert.deepEqual([...found], [])
})
