import assert from 'node:assert/strict'
import { it } from 'node:test'
import { COMPANY, OTHER_COMPANY } from '../../../tests/company.ts'
import { db } from '../connections.ts'
import { insertRow } from '../rows.ts'
import { v110 } from './110_latin_digits_of_codes.ts'

it('migration 110 converts codes to Latin digits unless another record has the same code', () => {
  const products = [
    ['alone', COMPANY, '٦٢٢٣۰', '62230'],
    ['second', COMPANY, '٧٧', '٧٧'],
    ['first', COMPANY, '77', '77'],
    ['abroad', OTHER_COMPANY, '٧٧', '77'],
  ] as const
  for (const [id, company_id, barcode] of products)
    insertRow('products', { id, company_id, sku: id, name: `${id} ٥`, barcode })
  for (const id of ['one', 'two'])
    insertRow('customers', { id, company_id: COMPANY, code: id, name: id, tax_number: '٣١٠' })
  db.transaction(() => v110.up(db.getDatabase()))
  assert.deepEqual(
    db.all('SELECT id, name, barcode FROM products ORDER BY rowid'),
    products.map(([id, , , barcode]) => ({ id, name: `${id} ٥`, barcode })),
  )
  assert.deepEqual(db.all('SELECT DISTINCT tax_number FROM customers'), [{ tax_number: '310' }])
})
