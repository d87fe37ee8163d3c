/** The audit log records the old and the new value of every changed field. */
import assert from 'node:assert/strict'
import { before, it } from 'node:test'
import type { LocalizedAuditEntry } from '../src/audit/readers.ts'
import { startServer, type TestServer } from './harness.ts'

type Values = Readonly<Record<string, unknown>>

let server: TestServer
before(async () => {
  server = await startServer()
  await send('POST', 'warehouses', { name: 'المخزن', is_default: 1 })
})

async function send(method: string, path: string, body?: Values): Promise<{ id: string }> {
  const answer = await server.api<{ id: string }>(method, `tenant/${path}`, body)
  assert.ok(answer.success, `${method} ${path}: ${answer.message}`)
  return answer.data
}

/** The latest audit entry as shown to users: each field with its old and its new value. */
async function latestChange(): Promise<string[]> {
  const { data: rows } = await server.api<{ id: string }[]>('GET', 'tenant/audit-logs?limit=1')
  const { data } = await server.api<LocalizedAuditEntry>('GET', `tenant/audit-logs/${rows[0]?.id}`)
  return data.breakdown.map(({ key, oldValue, newValue }) => `${key}: ${oldValue} ← ${newValue}`)
}

const line = (quantity: number) => ({
  items: [{ description: 'صيانة', quantity, unit_price: 100, tax_rate: 0 }],
})

/** For each kind of record: how it is created, how it is changed, and the expected audit entry. */
const RECORDS: Readonly<Record<string, [made: Values, change: Values, expected: readonly string[]]>> = {
  customers: [{ name: 'الأمل', phone: '0100' }, { phone: '0101' }, ['phone: 0100 ← 0101']],
  suppliers: [{ name: 'المطاحن', address: 'طنطا' }, { address: 'دمنهور' }, ['address: طنطا ← دمنهور']],
  products: [{ name: 'سكر', sale_price: 30 }, { sale_price: 33 }, ['sale_price: ٣٠ ← ٣٣']],
  warehouses: [{ name: 'الفرع', location: 'طنطا' }, { location: 'بنها' }, ['location: طنطا ← بنها']],
  accounts: [
    { code: '9901', name_ar: 'نثرية', type: 'EXPENSE' },
    { type: 'REVENUE' },
    ['type: مصروفات (Expense) ← إيرادات (Revenue)'],
  ],
  employees: [{ first_name: 'كريم', last_name: 'سعد', phone: '1' }, { phone: '2' }, ['phone: 1 ← 2']],
  departments: [{ name: 'المخازن', description: 'جرد' }, { description: 'صرف' }, ['description: جرد ← صرف']],
  positions: [{ title: 'أمين' }, { basic_salary_max: 5 }, ['basic_salary_max: ٠ ← ٥']],
  'work-shifts': [
    { name: 'الصباحية', start_time: '08:00', end_time: '16:00', working_days: ['SUN', 'MON'] },
    { working_days: ['SUN'], weekend_days: ['FRI'] },
    [
      'working_days: الأحد، الاثنين ← الأحد',
      'weekend_days: الثلاثاء، الأربعاء، الخميس، الجمعة، السبت ← الجمعة',
    ],
  ],
  'leave-types': [{ name: 'حج' }, { is_paid: 0 }, ['is_paid: مفعّل ← غير مفعّل']],
  users: [
    { name: 'منى', username: 'mona', password: 'secret-1', permissions: ['sales.invoice.view'] },
    { phone: '0122', password: 'secret-2', permissions: ['sales.customer.view'] },
    [
      'phone: لا توجد قيمة سابقة ← 0122',
      'permissions: عرض الفواتير والقيود (المبيعات والعملاء) ← عرض العملاء (المبيعات والعملاء)',
    ],
  ],
  'sales-invoices': [
    { customer_name: 'نقدي', ...line(2) },
    { ...line(3), invoice_date: '2026-03-14' },
    [
      'invoice_date: 15 مارس 2026 ← 14 مارس 2026',
      ...['subtotal', 'total_amount', 'remaining_amount'].map((sum) => `${sum}: ٢٠٠ ← ٣٠٠`),
      'items: صيانة: 2 قطعة × 100 = 200 (ضريبة 0%) ← صيانة: 3 قطعة × 100 = 300 (ضريبة 0%)',
    ],
  ],
}

for (const [path, [made, change, expected]] of Object.entries(RECORDS))
  it(`records a change of ${path} with its old and new values`, async () => {
    const { id } = await send('POST', path, made)
    await send('PUT', `${path}/${id}`, change)
    assert.deepEqual(await latestChange(), expected)
  })

it('records each change of a line, even if no amount changes', async () => {
  const pack = { pack_unit: 'شيكارة', pieces_per_pack: 50 }
  // Users give two products the same name.
  const [flour, other, bread] = await Promise.all(
    ['دقيق', 'دقيق', 'خبز'].map((name) => send('POST', 'products', { name, unit: 'kg', ...pack })),
  )
  const accounts = await server.api<{ id: string; code: string }[]>('GET', 'tenant/accounts')
  const accountOf = (code: string) => accounts.data.find((account) => account.code === code)?.id

  const goods = { product_id: flour?.id, description: 'دقيق', quantity: 2, tax_rate: 0 }
  const changesOfGoods = [
    { product_id: other?.id },
    { description: 'دقيق فاخر' },
    { unit: 'شيكارة', conversion_factor: 50 },
    { tax_rate: 14 },
  ]
  const documents: [path: string, field: string, head: Values, lines: Values[], changes: Values[]][] = [
    [
      'sales-invoices',
      'items',
      { tax_inclusive: true },
      [{ ...goods, unit_price: 100 }],
      [...changesOfGoods, { quantity: 1, unit_price: 200 }],
    ],
    ['purchase-invoices', 'items', {}, [{ ...goods, unit_cost: 0 }], changesOfGoods],
    ['purchase-invoices', 'items', { auto_post: true }, [{ ...goods, unit_cost: 0 }], changesOfGoods],
    [
      'boms',
      'items',
      { name: 'خبز', finished_product_id: bread?.id, output_unit: 'kg' },
      [{ raw_material_id: flour?.id, quantity: 2, unit: 'kg', scrap_percentage: 0 }],
      [{ raw_material_id: other?.id }, { unit: 'شيكارة' }, { item_category: 'PACKAGING' }, { notes: 'ناعم' }],
    ],
    [
      'journal-entries',
      'lines',
      { date: '2026-03-15', description: 'نثرية' },
      [
        { account_id: accountOf('321001'), debit: 10 },
        { account_id: accountOf('121000'), credit: 10 },
      ],
      [{ account_id: accountOf('321002') }, { memo: 'شاي' }],
    ],
  ]
  for (const [path, field, head, lines, changes] of documents)
    for (const change of changes) {
      const { id } = await send('POST', path, { ...head, [field]: lines })
      const [first, ...rest] = lines
      await send('PUT', `${path}/${id}`, { ...head, [field]: [{ ...first, ...change }, ...rest] })
      const recorded = await latestChange()
      const said = `${path} ${JSON.stringify(change)}: ${recorded}`
      assert.ok(
        recorded.some((text) => text.startsWith(`${field}: `)),
        said,
      )
    }
})
