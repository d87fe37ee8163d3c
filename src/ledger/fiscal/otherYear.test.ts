import assert from 'node:assert/strict'
import { it } from 'node:test'
import { addYear } from '../../../tests/fiscal.ts'
import { COMPANY, startServer } from '../../../tests/harness.ts'
import { getAccountByCode } from '../chart/accounts.ts'
import { seedDefaultAccounts } from '../chart/template.ts'

seedDefaultAccounts(COMPANY)
const server = await startServer()
for (const year of [2026, 2027])
  await server.api('POST', `tenant/fiscal-years/${addYear(year)}/generate-periods`)
const turnTo = (year: number) => server.api('POST', `tenant/fiscal-years/fy_${year}/set-active`)

const lines = ['121000', '211000'].map((code, i) => ({
  account_id: getAccountByCode(COMPANY, code)?.id,
  ...(i === 0 ? { debit: 5 } : { credit: 5 }),
}))

/** The note that is shown after a success. */
async function noteAfter(path: string, body: object, method = 'POST'): Promise<string> {
  const answer = await server.api<{ id: string }>(method, `tenant/${path}`, body)
  assert.ok(answer.success, `${path}: ${answer.message}`)
  return (answer as { aside?: string }).aside ?? ''
}

const sale = (invoice_date: string, auto_post = false) => ({
  invoice_date,
  auto_post,
  items: [{ description: 'خدمة', quantity: 1, unit_price: 100 }],
})

it('tells in which year a document was written, and that opening entries do not follow changes', async () => {
  await turnTo(2026)
  const sold = await server.api<{ id: string }>('POST', 'tenant/sales-invoices', sale('2026-12-20', true))
  const elsewhere = /^سُجّل في سنة 2027 .* سنة 2026\.$/
  const stays = /القيد الافتتاحي في سنة 2027 لا يتبع/
  assert.equal(await noteAfter('sales-invoices', sale('2026-12-20')), '')
  assert.match(await noteAfter('sales-invoices', sale('2027-01-05')), elsewhere)
  const bought = {
    ...sale('2027-01-05', true),
    items: [{ description: 'خدمة', quantity: 1, unit_cost: 100 }],
  }
  assert.match(await noteAfter('purchase-invoices', bought), elsewhere)

  await turnTo(2027)
  await noteAfter('opening-entries', { date: '2027-01-01', lines, status: 'POSTED' })
  assert.equal(await noteAfter('sales-invoices', sale('2027-01-05')), '')
  const late = await noteAfter('purchase-invoices', { ...bought, invoice_date: '2026-12-20' })
  assert.match(late, /^سُجّل في سنة 2026 .* سنة 2027\./)
  assert.match(late, stays)
  const misdated = await server.api<{ id: string }>('POST', 'tenant/purchase-invoices', {
    ...bought,
    invoice_date: '2026-12-20',
  })
  assert.equal(
    await noteAfter(`purchase-invoices/${misdated.data.id}`, bought, 'PUT'),
    '',
    'there is no note in the shown year',
  )
  await turnTo(2026)
  assert.match(await noteAfter('sales-invoices', sale('2026-12-20', true)), stays)
  const refused = await server.api('POST', 'tenant/sales-invoices', sale('2027-01-05', true))
  assert.partialDeepStrictEqual(refused, {
    code: 'OTHER_FISCAL_YEAR',
    remedy: { id: 'fy_2027', name: 'سنة 2027' },
  })
  assert.match(await noteAfter(`sales-invoices/${sold.data.id}/void`, { reason: 'خطأ' }), stays)
})
