/**
 * What a small company does in two years, as requests without the names, codes and notes that users would write.
 *
 * The costs of pieces have no fractions of a cent. Otherwise the ledger can round the goods of one warehouse up and those
 * of the other down, or the other way round, and the figures of two companies would differ by a cent.
 */
import type { RequestData } from '../src/http/requestFields.ts'

/**
 * Creates a record, or acts on an earlier one. `@name` stands for the id of the record that the step with this name has
 * created, or of a standard record with this code. Arabic values are texts that users write.
 */
export interface Step {
  path: string
  name: string
  body: RequestData
}

const step = (path: string, name = '', body: RequestData = {}): Step => ({ path, name, body })

export const MASTER_DATA: readonly Step[] = [
  step('accounts', 'till', { code: '121009', type: 'ASSET', category: 'CASH', parent_id: '@121' }),
  step('accounts', 'bank', { code: '121010', type: 'ASSET', category: 'BANK', parent_id: '@121' }),
  step('accounts', 'guests', { code: '329009', type: 'EXPENSE', parent_id: '@329' }),
  step('accounts', 'fitting', { code: '421009', type: 'REVENUE', parent_id: '@421' }),
  step('accounts', 'machines', { code: '111009', type: 'ASSET', parent_id: '@111' }),
  step('accounts', 'debt', { code: '232009', type: 'LIABILITY', parent_id: '@232' }),
  step('warehouses', 'store', { is_default: true }),
  step('warehouses', 'shop'),
  step('customers', 'customer'),
  step('customers', 'customer abroad', { sector: 'EXTERNAL' }),
  step('suppliers', 'supplier'),
  step('products', 'wood', { unit: 'piece', category: 'خامات', item_type: 'RAW_MATERIAL' }),
  step('products', 'glue', { unit: 'kg', category: 'خامات', item_type: 'RAW_MATERIAL' }),
  step('products', 'box', { unit: 'piece', category: 'مستلزمات', item_type: 'PACKAGING' }),
  step('products', 'chair', { unit: 'piece', category: 'أثاث', item_type: 'FINISHED_GOODS' }),
  step('products', 'lamp', { unit: 'piece', pack_unit: 'كرتونة', pieces_per_pack: 12, min_quantity: 400 }),
  step('products', 'delivery', { unit: 'piece', item_type: 'SERVICE' }),
  step('departments', 'workshop'),
  step('positions', 'joiner', { department_id: '@workshop' }),
  step('work-shifts', 'morning', { start_time: '08:00', end_time: '16:00' }),
  step('leave-types', 'holiday', { is_paid: true, annual_entitlement_days: 21 }),
  step('employees', 'mona', { basic_salary: 4500, hire_date: '2025-01-01' }),
  step('employees', 'ali', {
    basic_salary: 6000,
    hire_date: '2025-01-01',
    position_id: '@joiner',
    department_id: '@workshop',
    shift_id: '@morning',
  }),
  step('payroll/components', 'travel', { component_type: 'ALLOWANCE', default_value: 250 }),
  step('payroll/components', 'insurance', { component_type: 'DEDUCTION', default_value: 90 }),
]

/** The expense form offers these categories, so their words have a meaning. */
export const EXPENSE_CATEGORIES = ['إيجارات', 'مرافق', 'رواتب', 'صيانة', 'تسويق', 'نثريات']

const beginYear = (year: number): Step =>
  step('fiscal-years', `${year}`, {
    start_date: `${year}-01-01`,
    end_date: `${year}-12-31`,
    period_frequency: 'MONTHLY',
    auto_generate_periods: true,
    is_active: true,
  })

const line = (product: string, quantity: number, price: number, more: RequestData = {}): RequestData => ({
  product_id: product,
  quantity,
  unit_price: price,
  unit_cost: price,
  tax_rate: 14,
  ...more,
})

const CARTON = { unit: 'كرتونة', is_pack: true }

const lamps = (quantity: number): RequestData => ({ items: [{ productId: '@lamp', quantity, unitCost: 30 }] })

const MORE_GLUE = { items: [{ productId: '@glue', quantity: 1 }] }

const entry = (date: string, debit: string, credit: string, amount: number): RequestData => ({
  date,
  status: 'POSTED',
  lines: [
    { account_id: debit, debit: amount, memo: 'بيان' },
    { account_id: credit, credit: amount, memo: 'بيان' },
  ],
})

/**
 * Documents of all kinds. Manual stock moves are left out: they have no document, so reports have to rely on their notes.
 */
function monthOf(payroll_year: number, payroll_month: number): readonly Step[] {
  const date = `${payroll_year}-${String(payroll_month).padStart(2, '0')}-12`
  const trade = { invoice_date: date, warehouse_id: '@store', auto_post: true }
  const inCash = { payment_method: 'CASH' }
  const byBank = { payment_method: 'BANK' }
  const backOf = (invoice: string, pieces: number) => ({
    return_date: date,
    post_now: true,
    original_invoice_id: invoice,
    lines: [{ original_line_id: `${invoice}.lines.0.id`, loose_quantity: pieces }],
  })
  const goods = { documentDate: date, sourceWarehouseId: '@store', destinationWarehouseId: '@shop' }
  const received = { date, type: 'CUSTOMER_RECEIPT', party_id: '@customer' }
  const paid = { date, type: 'SUPPLIER_PAYMENT', party_id: '@supplier' }
  const materials = [
    line('@wood', 200, 30, { discount_rate: 10 }),
    line('@glue', 60, 12),
    line('@box', 100, 4),
  ]
  const leave = { start_date: date, end_date: date }
  return [
    step('purchase-invoices', 'materials', { ...trade, supplier_id: '@supplier', items: materials }),
    step('purchase-invoices', 'lamps', {
      ...trade,
      ...byBank,
      supplier_id: '@supplier',
      paid_amount: 500,
      items: [line('@lamp', 10, 360, CARTON)],
    }),
    step('purchase-invoices', 'few lamps', {
      ...trade,
      ...inCash,
      paid_amount: 342,
      items: [line('@lamp', 10, 30)],
    }),
    step('purchase-returns', 'bad wood', { ...backOf('@materials', 5), refund_method: 'CASH' }),
    step('sales-invoices', 'sale', {
      ...trade,
      customer_id: '@customer',
      items: [line('@lamp', 30, 50), line('@delivery', 2, 20)],
    }),
    step('sales-invoices', 'export', {
      ...trade,
      customer_id: '@customer abroad',
      items: [line('@lamp', 1, 550, { ...CARTON, tax_rate: 0 })],
    }),
    step('sales-invoices', 'paid in cash', {
      ...trade,
      ...inCash,
      paid_amount: 114,
      items: [line('@lamp', 2, 50)],
    }),
    step('sales-invoices', 'paid by bank', {
      ...trade,
      ...byBank,
      paid_amount: 57,
      items: [line('@lamp', 1, 50)],
    }),
    step('sales-invoices', 'mistake', { ...trade, customer_id: '@customer', items: [line('@lamp', 9, 50)] }),
    step('sales-invoices/@mistake/void'),
    step('sales-returns', 'bad lamps', backOf('@sale', 3)),
    step('payments', 'cash', { ...received, amount: 700 }),
    step('payments', 'cash for an invoice', {
      ...received,
      invoice_id: '@sale',
      amount: 100,
      account_id: '@till',
    }),
    step('payments', 'transfer', { ...paid, ...byBank, amount: 900 }),
    step('payments', 'wrong transfer', { ...paid, ...byBank, amount: 50, account_id: '@bank' }),
    step('payments/@wrong transfer/void'),
    step('payments', 'cake', {
      ...inCash,
      date,
      type: 'SUPPLIER_PAYMENT',
      counter_account_id: '@guests',
      amount: 21,
    }),
    ...EXPENSE_CATEGORIES.map((category, i) =>
      step('expenses', category, { ...(i % 2 ? inCash : byBank), date, category, amount: 100 + i }),
    ),
    step('warehouse-documents', 'used', { ...goods, ...lamps(1), docType: 'ISSUE', purpose: 'USED' }),
    step('warehouse-documents/@used/post'),
    step('warehouse-documents', 'broken', { ...goods, ...lamps(2), docType: 'ISSUE', purpose: 'LOST' }),
    step('warehouse-documents/@broken/post'),
    step('warehouse-documents', 'found again', { ...goods, ...lamps(3), docType: 'ISSUE', purpose: 'LOST' }),
    step('warehouse-documents/@found again/post'),
    step('warehouse-documents/@found again/reverse'),
    step('warehouse-documents', 'given', { ...goods, ...lamps(4), docType: 'RECEIPT', purpose: 'GAIN' }),
    step('warehouse-documents/@given/post'),
    step('warehouse-documents', 'exhibited', { ...goods, ...lamps(20), docType: 'TRANSFER' }),
    step('warehouse-documents/@exhibited/post'),
    step('warehouse-documents', 'counted', { ...goods, ...lamps(50), docType: 'COUNT' }),
    step('warehouse-documents/@counted/post'),
    step('stock-transfers', 'back', {
      date,
      productId: '@lamp',
      quantity: 1,
      fromWarehouseId: '@shop',
      toWarehouseId: '@store',
    }),
    step('production-orders', 'order', {
      bomId: '@recipe',
      quantity: 10,
      startDate: date,
      sourceWarehouseId: '@store',
      destinationWarehouseId: '@shop',
    }),
    step('production-orders/@order/release'),
    step('production-orders/@order/issue-materials', '', { date }),
    // If `isRecoverable` is missing, the words of the reason decide.
    step('production-orders/@order/scrap', '', {
      date,
      productId: '@wood',
      quantity: 1,
      isRecoverable: false,
    }),
    step('production-orders/@order/issue-materials', '', { date, ...MORE_GLUE }),
    step('production-orders/@order/return-materials', '', { date, ...MORE_GLUE }),
    step('production-orders/@order/cost-allocation', '', { date, costType: 'LABOR', amount: 40 }),
    step('production-orders/@order/receive-fg', '', { date, quantity: 4 }),
    step('production-orders/@order/receive-fg', '', { date, quantity: 6 }),
    step('sales-invoices', 'chairs', {
      ...trade,
      customer_id: '@customer',
      warehouse_id: '@shop',
      items: [line('@chair', 3, 300)],
    }),
    step('journal-entries', 'new machines', entry(date, '@machines', '@debt', 5000)),
    step('journal-entries', 'coffee', entry(date, '@guests', '@till', 80)),
    step('journal-entries', 'fitted lamps', entry(date, '@till', '@fitting', 130)),
    step('adjustment-entries', 'wear', entry(date, '@guests', '@machines', 7)),
    step('attendance', 'late', {
      employee_id: '@ali',
      attendance_date: date,
      check_in: '08:40',
      check_out: '17:00',
    }),
    step('leave-requests', 'trip', { ...leave, employee_id: '@mona', leave_type_id: '@holiday' }),
    step('leave-requests/@trip/approve'),
    step('leave-requests', 'unpaid', { ...leave, employee_id: '@ali', leave_type_id: '@LVT-004' }),
    step('leave-requests/@unpaid/approve'),
    step('payroll/advances', 'advance', {
      employee_id: '@ali',
      principal_amount: 600,
      installments_count: 3,
      request_date: date,
      repayment_start_date: date,
    }),
    step('payroll/advances/@advance/disburse', '', { disbursement_date: date, treasury_account_id: '@till' }),
    step('payroll/runs', 'wages', {
      payroll_year,
      payroll_month,
      payment_date: date,
      include_attendance_deductions: true,
    }),
    step('payroll/runs/@wages/approve'),
    step('payroll/runs/@wages/post'),
    step('payroll/runs/@wages/settle', '', { payment_date: date, payment_account_id: '@121000' }),
  ]
}

const FIRST_DAY = '2025-01-01'
const OPENING = {
  docType: 'RECEIPT',
  documentDate: FIRST_DAY,
  destinationWarehouseId: '@store',
  purpose: 'OPENING',
}

const RECIPE = {
  finishedProductId: '@chair',
  yieldQuantity: 1,
  outputUnit: 'piece',
  laborCost: 15,
  overheadCost: 5,
  items: [
    { rawMaterialId: '@wood', quantity: 2, scrapPercentage: 5 },
    { rawMaterialId: '@glue', quantity: 0.5 },
    { rawMaterialId: '@box', quantity: 1, itemCategory: 'PACKAGING' },
  ],
}

/** The settings and documents of each year. */
export const YEARS: readonly (readonly Step[])[] = [
  [
    step('settings', '', { manufacturing_gl_posting_enabled: 'true' }),
    step('eta/settings', '', { enabled: true, taxpayer_id: '123456789' }),
    beginYear(2025),
    step('boms', 'recipe', RECIPE),
    ...['@travel', '@insurance'].map((component) =>
      step('payroll/assignments', component, {
        employee_id: '@ali',
        component_id: component,
        effective_from: FIRST_DAY,
      }),
    ),
    step('opening-entries', 'money', entry(FIRST_DAY, '@121000', '@211000', 50000)),
    step('warehouse-documents', 'first lamps', { ...OPENING, ...lamps(100) }),
    step('warehouse-documents/@first lamps/post'),
    ...monthOf(2025, 11),
  ],
  [beginYear(2026), ...monthOf(2026, 2), step('replenishment/generate'), step('fiscal-years/@2025/close')],
]
