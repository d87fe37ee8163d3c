import assert from 'node:assert/strict'
import { it } from 'node:test'
import { addYear } from '../../../tests/fiscal.ts'
import { COMPANY, startServer } from '../../../tests/harness.ts'
import { seedDefaultAccounts } from '../../ledger/chart/template.ts'

seedDefaultAccounts(COMPANY)
addYear(2026, { is_active: 1 })
const server = await startServer()

async function post(path: string, body: object = {}): Promise<{ id: string; hint: string }> {
  const answer = await server.api<{ id: string }>('POST', `tenant/${path}`, body)
  assert.ok(answer.success, `${path}: ${answer.message}`)
  return { ...answer.data, hint: (answer as { aside?: string }).aside ?? '' }
}

it('says at a purchase invoice that its goods may have come before, until their receipt is reversed', async () => {
  const warehouse = (await post('warehouses', { code: 'W9', name: 'مخزن السولار' })).id
  const [diesel, oil] = [
    (await post('products', { name: 'سولار' })).id,
    (await post('products', { name: 'زيت' })).id,
  ]
  const receive = async (purpose: string) => {
    const { id } = await post('warehouse-documents', {
      docType: 'RECEIPT',
      destinationWarehouseId: warehouse,
      documentDate: '2026-03-02',
      purpose,
      items: [{ productId: diesel, quantity: 100, unitCost: 10 }],
    })
    await post(`warehouse-documents/${id}/post`)
    return id
  }
  const buy = (product_id: string, auto_post = true) =>
    post('purchase-invoices', {
      warehouse_id: warehouse,
      invoice_date: '2026-03-10',
      auto_post,
      items: [{ product_id, quantity: 100, unit_cost: 10 }],
    })

  await receive('OPENING')
  assert.equal((await buy(diesel)).hint, '')
  const early = await receive('PURCHASE')
  assert.match((await buy(diesel)).hint, /قبل وصول فاتورتها \(WD-RCP-00002\)/)
  assert.equal((await buy(oil)).hint, '')
  const draft = await buy(diesel, false)
  assert.equal(draft.hint, '')
  assert.match((await post(`purchase-invoices/${draft.id}/post`)).hint, /WD-RCP-00002/)
  await post(`warehouse-documents/${early}/reverse`, { reason: 'وصلت الفاتورة' })
  assert.equal((await buy(diesel)).hint, '')
})
