/** Two users have the same record open. The second to save must not overwrite what the first has saved. */
import assert from 'node:assert/strict'
import { before, describe, it } from 'node:test'
import { insertRow } from '../src/db/rows.ts'
import type { EntryWithLines } from '../src/ledger/journal/queries.ts'
import type { ProductionOrderDetails } from '../src/manufacturing/orders/orders.ts'
import type { InvoiceAnswer } from '../src/trading/invoices/reading.ts'
import { changesTo } from '../web/kit/changes.ts'
import { entryAsRead } from '../web/screens/accounting/entries/entryForm.ts'
import { invoiceAsRead } from '../web/screens/trade/editors/asRead.ts'
import { ADMIN, COMPANY, startServer, type TestServer, tokenOf } from './harness.ts'
import { addBill, addOrder, FLOUR, STORE, stockUp } from './workshop.ts'

type Values = Record<string, unknown>

/**
 * The first user in these tests, who saves before the administrator does. Refusals must contain
 * her name as inserted below.
 */
const MONA = 'user_mona'
let server: TestServer

// Writes users and the period straight into the database, before the server starts. Mona gets a
// role for administrators, so that her changes do not fail for lack of rights.
before(async () => {
  insertRow('users', { id: MONA, company_id: COMPANY, name: 'منى', username: 'mona', status: 'ACTIVE' })
  insertRow('user_roles', { id: 'ur_mona', user_id: MONA, role_id: 'role_company_admin' })
  // The dates of the entries, invoices and production steps below lie in this open period. The
  // test of accounting periods renames it.
  insertRow('accounting_periods', {
    id: 'p3',
    company_id: COMPANY,
    fiscal_year_id: 'fy_2026',
    name: 'مارس',
    period_number: 3,
    start_date: '2026-03-01',
    end_date: '2026-03-31',
    status: 'OPEN',
  })
  stockUp(FLOUR, 100)
  server = await startServer()
})

/**
 * Returns only the data and fails if the API refuses the request. Steps that expect a refusal
 * therefore call `server.api` themselves, with the prefix `tenant/` that is added here.
 */
async function callApi<T = Values>(method: string, path: string, body?: object, userId = ADMIN): Promise<T> {
  const answer = await server.api<T>(method, `tenant/${path}`, body, userId)
  assert.ok(answer.success, `${method} ${path}: ${answer.message}`)
  return answer.data
}

/**
 * Saves the first user's change. Asserts that the second one is refused with the first user's name and
 * changes nothing.
 */
async function assertSecondIsRefused(record: string, first: object, second: object, act = ''): Promise<void> {
  // Without `act`, both users save the record itself. With one, such as `/issue-materials`, they
  // post to that action, while the record is still read at its own path. `second` must carry an
  // `asRead` from before the first change, or there is nothing to refuse.
  const method = act ? 'POST' : 'PUT'
  await callApi(method, record + act, first, MONA)
  // Read after Mona's change, so the comparison at the end shows both that hers is kept and that
  // nothing of the second request was stored.
  const saved = await callApi('GET', record)
  const refused = await server.api(method, `tenant/${record}${act}`, second)
  assert.deepEqual([refused.status, refused.code], [409, 'RECORD_CHANGED'], refused.message)
  assert.match(refused.message, /منى/)
  assert.deepEqual(await callApi('GET', record), saved)
}

/** For each kind of record: its initial values, Mona's change and the other user's change. */
const MASTER_DATA: Record<string, [made: Values, hers: Values, his: Values]> = {
  employees: [
    { first_name: 'كريم', last_name: 'سعد', basic_salary: 5000 },
    { status: 'TERMINATED', is_active: 0, termination_date: '2026-03-01' },
    { address: 'طنطا' },
  ],
  departments: [{ name: 'المخازن' }, { name: 'المخازن العامة' }, { manager_name: 'هدى' }],
  positions: [{ title: 'أمين مخزن' }, { is_active: 0 }, { description: 'جرد' }],
  'work-shifts': [
    { name: 'الصباحية', start_time: '08:00', end_time: '16:00' },
    { working_days: ['SUN', 'MON'], weekend_days: ['TUE', 'WED', 'THU', 'FRI', 'SAT'] },
    { grace_in_minutes: 5, notes: 'رمضان' },
  ],
  'leave-types': [{ name: 'حج' }, { annual_entitlement_days: 12 }, { allow_negative_balance: 1 }],
  customers: [{ name: 'الأمل' }, { phone: '0100' }, { address: 'دمنهور' }],
  suppliers: [{ name: 'المطاحن' }, { tax_number: '77' }, { name: 'مطاحن الدلتا' }],
  products: [{ name: 'سكر', unit: 'kg', sale_price: 30 }, { sale_price: 33 }, { warehouse_ids: [STORE] }],
  warehouses: [{ name: 'مخزن الفرع' }, { name: 'مخزن طنطا' }, { location: 'طنطا' }],
  accounts: [
    { code: '9901', name_ar: 'نثرية', type: 'EXPENSE' },
    { name_ar: 'نثريات' },
    { category: 'CASH' },
  ],
  'fiscal-years': [
    { name: '2027', start_date: '2027-01-01', end_date: '2027-12-31' },
    { name: 'سنة 2027' },
    { end_date: '2027-11-30' },
  ],
}

describe('changes of one record by two users', () => {
  for (const [table, [made, hers, his]] of Object.entries(MASTER_DATA))
    it(`are both kept for different fields of ${table}, and refused for the same field`, async () => {
      // Both changes are built from this one reading, as if two forms had been opened at the same
      // time. The fields of `hers` and `his` must not overlap in MASTER_DATA, or the second save
      // would already be refused here.
      const { id } = await callApi('POST', table, made)
      const path = `${table}/${id}`
      const read = await callApi('GET', path)
      const to = (values: Values) => changesTo(read, {}, values)
      await callApi('PUT', path, to(hers), MONA)
      await callApi('PUT', path, to(his))
      const now = await callApi('GET', path)
      // Shifts return their lists of days as JSON text.
      const returned = (name: string, value: unknown) =>
        /^(working|weekend)_days$/.test(name) ? JSON.stringify(value) : value
      // The second save must not have put back the old values of her fields, so the record has to
      // show the changes of both.
      for (const [name, value] of Object.entries({ ...hers, ...his }))
        assert.deepEqual(now[name], returned(name, value), name)

      // `read` is now older than both saves. Her first field gets the value from the creation of
      // the record, or 'x' if it had none: 30 for the price of the product, 'x' for the phone of
      // the customer.
      const herField = Object.keys(hers)[0] as string
      const conflict = to({ [herField]: made[herField] ?? 'x', ...his })
      const refused = await server.api('PUT', `tenant/${path}`, conflict)
      assert.deepEqual([refused.status, refused.code], [409, 'RECORD_CHANGED'], refused.message)
      assert.deepEqual(await callApi('GET', path), now)
      // Requests without `asRead` are not checked.
      await callApi('PUT', path, hers)
    })

  it('are refused for an accounting period', async () => {
    // Uses the name that the set-up has inserted as the value both users have read, so the period
    // need not be requested first.
    const renamed = (name: string) => changesTo({ name: 'مارس' }, {}, { name })
    await assertSecondIsRefused('accounting-periods/p3', renamed('الشهر الثالث'), renamed('آذار'))
  })

  it('are refused for a draft entry', async () => {
    const accounts = await callApi<{ id: string; code: string }[]>('GET', 'accounts')
    // The lines of an entry need the ids of accounts, which are looked up by their codes.
    const [debit, credit] = ['121000', '211000'].map((code) => accounts.find((one) => one.code === code)?.id)
    const entryOf = (amount: number) => ({
      date: '2026-03-01',
      description: 'قيد',
      lines: [
        { account_id: debit, debit: amount },
        { account_id: credit, credit: amount },
      ],
    })
    const entry = await callApi<EntryWithLines>('POST', 'journal-entries', entryOf(5))
    // Taken once, before any change, and sent by both users.
    const asRead = entryAsRead(entry)
    // Happens between reading and saving. Mona's save in the next step still sends the earlier
    // reading and must succeed, so renaming an account must not count as a change of the entry.
    await callApi('PUT', `accounts/${debit}`, { name_ar: 'الخزينة الكبرى' }, MONA)
    await assertSecondIsRefused(
      `journal-entries/${entry.id}`,
      { ...entryOf(6), asRead },
      { ...entryOf(7), asRead },
    )
  })

  it('are refused for a posted invoice, but not because of payments or changes of its customer', async () => {
    const customer = await callApi('POST', 'customers', { name: 'النور' })
    const invoiceOf = (quantity: number) => ({
      customer_id: customer.id,
      warehouse_id: STORE,
      invoice_date: '2026-03-02',
      items: [{ product_id: FLOUR, quantity, unit_price: 3 }],
    })
    const invoice = await callApi<InvoiceAnswer>('POST', 'sales-invoices', {
      ...invoiceOf(1),
      auto_post: true,
    })
    const path = `sales-invoices/${invoice.id}`
    // Reads `invoice` at each call and not once, so the assignment to `invoice.notes` further down
    // changes what later calls send as `asRead`.
    const corrected = (quantity: number, notes = '') => ({
      ...invoiceOf(quantity),
      notes,
      asRead: invoiceAsRead(invoice),
    })
    // Another invoice, a new name for the customer and a payment follow after the invoice was
    // read. None of them may make the reading outdated.
    await callApi('POST', 'sales-invoices', { ...invoiceOf(2), auto_post: true })
    await callApi('PUT', `customers/${customer.id}`, { name: 'النور والأمل' })
    const receipt = { type: 'CUSTOMER_RECEIPT', amount: invoice.total_amount, invoice_id: invoice.id }
    await callApi('POST', 'payments', receipt, MONA)
    // Sends the same content again, with the reading from before the payment. It must be accepted,
    // and the invoice must still be paid in full.
    const paid = await callApi<InvoiceAnswer>('PUT', path, { ...corrected(1), due_date: '' })
    assert.deepEqual([paid.status, paid.remaining_amount], ['PAID', 0])
    await assertSecondIsRefused(path, corrected(1, 'عاجل'), corrected(1, 'مؤجل'))
    // Brings the reading up to date with the notes that Mona has just saved. Without this, her
    // next change would itself be refused, and the conflict about quantities would not be reached.
    invoice.notes = 'عاجل'
    await assertSecondIsRefused(path, corrected(4), corrected(5))
  })

  it('are refused for a draft invoice that was posted meanwhile', async () => {
    const draft = await callApi<InvoiceAnswer>('POST', 'purchase-invoices', {
      warehouse_id: STORE,
      invoice_date: '2026-03-02',
      items: [{ product_id: FLOUR, quantity: 1, unit_cost: 3 }],
    })
    const path = `purchase-invoices/${draft.id}`
    await callApi('POST', `${path}/post`, {}, MONA)
    // The lines go back as they were read, so the posting is all that has happened to the invoice
    // since. The payment of 1 was meant for a draft and must not be accepted with an outdated
    // reading.
    const paid = { items: draft.lines, draft_payment: { amount: 1 }, asRead: invoiceAsRead(draft) }
    assert.equal((await server.api('PUT', `tenant/${path}`, paid)).code, 'RECORD_CHANGED')
  })

  it('are refused with the name of the other user, if that one changed the record after it was opened', async () => {
    const { id } = await callApi('POST', 'customers', { name: 'الفجر' }, MONA)
    // The customer was created without a phone, so the '0100' in `asRead` never matches and each
    // call is refused. What varies is the age of the form and the user, on which the wording of
    // the message depends.
    const refusal = async (headers: Record<string, string>, userId = ADMIN) => {
      const response = await fetch(`${server.url}/api/tenant/customers/${id}`, {
        method: 'PUT',
        headers: {
          Authorization: `Bearer ${tokenOf(userId)}`,
          'Content-Type': 'application/json',
          ...headers,
        },
        body: JSON.stringify({ phone: '0122', asRead: { phone: '0100' } }),
      })
      return (await response.json()).message
    }
    // An hour in milliseconds. The customer was created a moment ago, so a form of this age was
    // opened before Mona's change.
    const HOUR = { 'X-Form-Age': '3600000' }
    assert.match(await refusal({}), /وآخر من عدّله: منى/)
    assert.match(await refusal(HOUR), /وآخر من عدّله: منى/)
    // Two cases without a name: a form opened only after Mona's change, and Mona herself, who
    // would otherwise be told of her own change.
    for (const unnamed of [await refusal({ 'X-Form-Age': '0.001' }), await refusal(HOUR, MONA)])
      assert.match(unnamed, /^لم يُحفظ شيء، لأن السجل تغيّر بعد أن فتحته \([^)]+\)\. /)
  })

  it('are refused for the components of a bill of materials, but not because of its notes', async () => {
    const path = `boms/${addBill()}`
    const read = await callApi('GET', path)
    // Keeps only the component and its quantity, the two fields that the changed list below also
    // has.
    const items = (read.items as Values[]).map(({ raw_material_id, quantity }) => ({
      raw_material_id,
      quantity,
    }))
    const changed = (quantity: number) =>
      changesTo({ items }, {}, { items: [{ raw_material_id: FLOUR, quantity }] })
    // Mona's change of the notes comes first. Her change of the components in the next step is
    // based on the list read before it, and must still be accepted.
    await callApi('PUT', path, changesTo(read, {}, { notes: 'فرن هادئ' }), MONA)
    await assertSecondIsRefused(path, changed(6), changed(7))
  })

  it('issue the same materials and receive the same goods only once, even if a response is lost', async () => {
    const path = `production-orders/${addOrder(addBill({ items: [{ rawMaterialId: FLOUR, quantity: 5 }] }), 10).id}`
    for (const step of ['release', 'start']) await callApi('POST', `${path}/${step}`, {})
    const { materialIssues, has_issued_materials } = await callApi<ProductionOrderDetails>('GET', path)
    // `issue` refers to this array each time it is called, so its content decides which state of
    // the order a request claims to have seen.
    const read = materialIssues.map(({ product_id, issued_quantity }) => ({ product_id, issued_quantity }))
    const issue = (quantity: number) => ({
      items: [{ productId: FLOUR, quantity }],
      date: '2026-03-02',
      asRead: { materialIssues: read },
    })
    // The stock in the warehouse is not part of the order.
    stockUp(FLOUR, 1)
    // Sends the same key and the same body at every call, as a browser would that repeats a
    // request after losing the answer. The second call must get the first answer again and issue
    // nothing, so the total below is 2 and not 4.
    const send = async () => {
      const response = await fetch(`${server.url}/api/tenant/${path}/issue-materials`, {
        method: 'POST',
        headers: {
          Authorization: `Bearer ${tokenOf()}`,
          'Content-Type': 'application/json',
          'X-Form-Key': 'lost-1',
        },
        body: JSON.stringify(issue(2)),
      })
      return response.json()
    }
    const first = await send()
    assert.ok(first.success, first.message)
    assert.deepEqual(await send(), first)

    const now = await callApi<ProductionOrderDetails>('GET', path)
    assert.equal(now.total_materials_issued, 2)
    // Replaces the content in place, because `issue` holds this very array. The next two requests
    // then start from the state after the first issue.
    read.splice(0, read.length, ...now.materialIssues)
    // Both requests are identical and have no key, so the second counts as a new one. It is
    // refused because the first has already changed the issued quantity from 2 to 5.
    await assertSecondIsRefused(path, issue(3), issue(3), '/issue-materials')
    // `has_issued_materials` was read before anything was issued, so a user who saw no issued
    // materials cannot cancel the order now.
    const cancelled = await server.api('POST', `tenant/${path}/cancel`, { asRead: { has_issued_materials } })
    assert.equal(cancelled.code, 'RECORD_CHANGED')
    // The same receipt is sent twice with the same `produced_quantity`. The first raises that
    // quantity, which makes the reading in the second outdated.
    const receipt = { quantity: 2, date: '2026-03-02', asRead: { produced_quantity: now.produced_quantity } }
    await assertSecondIsRefused(path, receipt, receipt, '/receive-fg')
  })
})
