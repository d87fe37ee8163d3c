import assert from 'node:assert/strict'
import { before, it } from 'node:test'
import { CLERK, COMPANY, startServer, type TestServer, tokenOf } from '../../tests/harness.ts'
import { hashPassword } from '../access/passwords.ts'
import { settings } from '../company/settings.ts'
import { db } from '../db/connections.ts'
import { insertRow } from '../db/rows.ts'
import { getAccountByCode } from '../ledger/chart/accounts.ts'
import { ensureCustomerAdvanceAccount } from '../ledger/chart/linked.ts'
import { seedDefaultAccounts } from '../ledger/chart/template.ts'
import type { InvoiceAnswer } from './invoices/reading.ts'

let server: TestServer

before(async () => {
  // The clerk may create invoices but not post them.
  db.run('DELETE FROM user_roles WHERE user_id = ?', CLERK)
  for (const key of ['sales.invoice.view', 'sales.invoice.create'])
    insertRow('user_permissions', { id: key, company_id: COMPANY, user_id: CLERK, permission_id: key })
  settings.write(COMPANY, 'invoice_prefix', 'فا/', 'general')
  seedDefaultAccounts(COMPANY)
  for (const parties of ['customers', 'suppliers'])
    insertRow(parties, { id: 'party', company_id: COMPANY, code: 'party', name: 'شركة الأمل' })
  server = await startServer()
})

const items = [{ description: 'توصيل', quantity: 1, unit_price: 100 }]
const create = (more: object = {}, userId?: string) =>
  server.api<InvoiceAnswer>('POST', 'tenant/sales-invoices', { items, ...more }, userId)

it('posting an invoice requires its own right, even when it is created', async () => {
  const draft = await create({}, CLERK)
  assert.deepEqual([draft.status, draft.message], [201, 'تم إنشاء فاتورة المبيعات بنجاح.'])
  const path = `tenant/sales-invoices/${draft.data.id}`
  const refused = [
    ...[{ auto_post: true }, { post_immediately: 1 }, { status: 'POSTED' }].map((more) =>
      create(more, CLERK),
    ),
    server.api('POST', `${path}/post`, {}, CLERK),
    server.api('POST', `${path}/void`, {}, CLERK),
    server.api('PUT', path, { items }, CLERK),
    server.api('GET', 'tenant/purchase-invoices', undefined, CLERK),
  ]
  for (const answer of await Promise.all(refused)) assert.equal(answer.status, 403)
  const { data } = await server.api<InvoiceAnswer[]>('GET', 'tenant/sales-invoices', undefined, CLERK)
  assert.deepEqual(
    data.map(({ id, status }) => [id, status]),
    [[draft.data.id, 'DRAFT']],
  )
})

it('an invoice can be addressed by its number, even with special characters', async () => {
  const { data } = await create()
  assert.match(data.invoice_number, /^فا\/\d{4}-\d{4}$/)
  const path = `tenant/sales-invoices/${encodeURIComponent(data.invoice_number)}`
  const posted = await server.api<InvoiceAnswer>('POST', `${path}/post`)
  assert.deepEqual([posted.status, posted.data.status], [200, 'POSTED'])
  assert.equal((await server.api<InvoiceAnswer>('GET', path)).data.id, data.id)
  const missing = await server.api('GET', `${path}7`)
  assert.deepEqual(
    [missing.status, missing.message],
    [404, `فاتورة المبيعات (${data.invoice_number}7) غير موجودة.`],
  )
})

it('a request may contain unknown fields, even if their names look like dates or numbers', async () => {
  const more = { delivery_date: 'غداً', worked_hours: '08:00' }
  const order = { ...more, items: items.map((line) => ({ ...line, ...more })) }
  const { data, status } = await create(order)
  const changed = await server.api('PUT', `tenant/sales-invoices/${data.id}`, order)
  assert.deepEqual([status, changed.status], [201, 200])
})

it('a protected invoice can be voided only with the password', async () => {
  const { data } = await create({ auto_post: true })
  settings.write(COMPANY, 'tx_protection_enabled', 'true', 'security')
  settings.write(COMPANY, 'tx_protection_password_hash', hashPassword('Safe-2026'), 'security')
  const undo = (txPassword?: string) =>
    server.api<InvoiceAnswer>('POST', `tenant/sales-invoices/${data.id}/cancel`, {
      reason: 'خطأ',
      txPassword,
    })
  for (const password of [undefined, 'wrong']) assert.equal((await undo(password)).status, 400)
  const { data: kept } = await server.api<InvoiceAnswer>('GET', `tenant/sales-invoices/${data.id}`)
  assert.equal(kept.status, 'POSTED')
  assert.equal((await undo('Safe-2026')).data.status, 'VOID')
})

it('open pages are notified of a new invoice', async () => {
  const headers = { Authorization: `Bearer ${tokenOf()}` }
  const stream = await fetch(`${server.url}/api/events/subscribe`, { headers })
  const { data } = await create({ customer_name: 'عابر' })
  let events = ''
  for await (const chunk of stream.body?.pipeThrough(new TextDecoderStream()) ?? []) {
    events += chunk
    if (events.includes('SALES_INVOICE_CREATED') && events.endsWith('\n\n')) break
  }
  // The event contains no data of the invoice. The total is searched with its punctuation, because "114" could be part
  // of a time.
  for (const secret of [data.id, data.invoice_number, 'عابر', ':114', '"114'])
    assert.ok(!events.includes(secret))
})

it('the right to collect from customers does not include paying suppliers', async () => {
  for (const key of ['sales.collection.create', 'sales.collection.delete'])
    insertRow('user_permissions', { id: key, company_id: COMPANY, user_id: CLERK, permission_id: key })
  const pay = (type: string, userId?: string) =>
    server.api<{ id: string }>(
      'POST',
      'tenant/payments',
      { type, amount: 50, party_id: 'party', txPassword: 'Safe-2026' },
      userId,
    )
  const undo = (id: string) =>
    server.api('POST', `tenant/payments/${id}/void`, { reason: 'خطأ', txPassword: 'Safe-2026' }, CLERK)

  const receipt = await pay('CUSTOMER_RECEIPT', CLERK)
  const payment = await pay('SUPPLIER_PAYMENT')
  assert.deepEqual([receipt.status, payment.status], [201, 201], `${receipt.message} ${payment.message}`)
  assert.equal((await pay('SUPPLIER_PAYMENT', CLERK)).status, 403)
  assert.deepEqual([(await undo(payment.data.id)).status, (await undo(receipt.data.id)).status], [403, 200])
})

it('the right for one side covers only the accounts of its customers or suppliers, and revenue for receipts', async () => {
  const idOf = (code: string) => getAccountByCode(COMPANY, code)?.id
  const accountOf = (parties: string) =>
    db.get<{ id: string }>(`SELECT account_id AS id FROM ${parties} WHERE id = 'party'`)?.id
  const customer = accountOf('customers')
  const supplier = accountOf('suppliers')
  const advance = ensureCustomerAdvanceAccount(COMPANY, 'party')?.id
  const asCustomer = { type: 'SUPPLIER_PAYMENT', party_type: 'CUSTOMER' }
  const asSupplier = { type: 'CUSTOMER_RECEIPT', party_type: 'SUPPLIER' }
  const cases: [right: string, voucher: object, status: number][] = [
    ['sales.collection.create', { type: 'CUSTOMER_RECEIPT', target_account_id: customer }, 201],
    ['sales.collection.create', { type: 'CUSTOMER_RECEIPT', target_account_id: advance }, 201],
    ['sales.collection.create', { type: 'CUSTOMER_RECEIPT', target_account_id: idOf('411000') }, 201],
    ['sales.collection.create', { type: 'CUSTOMER_RECEIPT', target_account_id: idOf('211000') }, 403],
    ['sales.collection.create', { ...asCustomer, party_id: 'party' }, 201],
    ['sales.collection.create', { ...asCustomer, party_id: 'party', target_account_id: supplier }, 403],
    ['sales.collection.create', { ...asCustomer, target_account_id: idOf('321000') }, 403],
    ['sales.collection.create', { ...asCustomer, party_name: 'عابر' }, 403],
    ['purchasing.invoice.post', { type: 'SUPPLIER_PAYMENT', target_account_id: supplier }, 201],
    ['purchasing.invoice.post', { type: 'SUPPLIER_PAYMENT', target_account_id: idOf('321000') }, 403],
    ['purchasing.invoice.post', { ...asSupplier, target_account_id: customer }, 403],
    ['accounting.journal.create', { ...asCustomer, target_account_id: idOf('321000') }, 201],
  ]
  const send = (path: string, body: object, userId?: string) =>
    server.api<{ id: string }>('POST', `tenant/${path}`, { txPassword: 'Safe-2026', ...body }, userId)
  const sendAsClerk = (key: string, path: string, body: object) => {
    db.run('DELETE FROM user_permissions WHERE user_id = ?', CLERK)
    insertRow('user_permissions', { id: key, company_id: COMPANY, user_id: CLERK, permission_id: key })
    return send(path, body, CLERK)
  }
  for (const [key, voucher, status] of cases) {
    const answer = await sendAsClerk(key, 'payments', { amount: 5, ...voucher })
    assert.equal(answer.status, status, `${key} ${JSON.stringify(voucher)}: ${answer.message}`)
  }
  const paid = { type: 'SUPPLIER_PAYMENT', amount: 5, target_account_id: idOf('321000') }
  const path = `payments/${(await send('payments', paid)).data.id}/void`
  assert.equal((await sendAsClerk('purchasing.invoice.cancel', path, {})).status, 403)
  assert.equal((await sendAsClerk('accounting.journal.cancel', path, {})).status, 200)
})
