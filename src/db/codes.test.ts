import assert from 'node:assert/strict'
import { it } from 'node:test'
import { COMPANY, OTHER_COMPANY } from '../../tests/harness.ts'
import { countRows } from './codes.ts'
import { db } from './connections.ts'
import { insertRow } from './rows.ts'

it('countRows returns the correct number after rows were added, rolled back, deleted or replaced', () => {
  let added = 0
  const add = (company_id = COMPANY, name = 'كرسي') =>
    insertRow('products', { id: `p${++added}`, company_id, sku: `${added}`, name })
  const refused = () =>
    assert.throws(() =>
      db.transaction(() => {
        add()
        assert.equal(counted(), stored())
        add()
        assert.equal(counted(), stored())
        throw new Error('refused')
      }),
    )
  const chairs = { sql: 'name = ?', params: ['كرسي'] }
  const counted = () => countRows('products', COMPANY, chairs)
  const stored = () =>
    db.all('SELECT 1 FROM products WHERE company_id = ? AND name = ?', COMPANY, 'كرسي').length
  const deleteLast = () => db.run('DELETE FROM products WHERE rowid = (SELECT MAX(rowid) FROM products)')
  const replaceLast = () => {
    deleteLast()
    add(OTHER_COMPANY)
  }

  for (const act of [
    () => {},
    add,
    () => add(COMPANY, 'طاولة'),
    refused,
    () => add(OTHER_COMPANY),
    add,
    deleteLast,
    replaceLast,
    refused,
    add,
  ]) {
    act()
    assert.equal(counted(), stored(), `${act}`)
  }
  assert.equal(countRows('products', OTHER_COMPANY), 1)
})
