import assert from 'node:assert/strict'
import { beforeEach, describe, it } from 'node:test'
import { sum } from '../../../core/aggregates.ts'
import { assertBooksAgree } from '../../../tests/books.ts'
import { COMPANY, ctxOf, OTHER_COMPANY } from '../../../tests/harness.ts'
import { InternalApproval } from '../../access/approval.ts'
import { settings } from '../../company/settings.ts'
import { db } from '../../db/connections.ts'
import { insertRow } from '../../db/rows.ts'
import { recomputeVoucherAllocations } from '../../db/voucherAllocations.ts'
import type { RequestData } from '../../http/requestFields.ts'
import { getAccountByCode } from '../../ledger/chart/accounts.ts'
import {
  ensureCustomerAccount,
  ensureCustomerAdvanceAccount,
  ensureSupplierAccount,
} from '../../ledger/chart/linked.ts'
import { seedDefaultAccounts } from '../../ledger/chart/template.ts'
import { makeActive } from '../../ledger/fiscal/context.ts'
import { createFiscalYear } from '../../ledger/fiscal/years.ts'
import { createJournalEntry } from '../../ledger/journal/entries.ts'
import { getGeneralLedger } from '../../ledger/journal/generalLedger.ts'
import { reverseJournalEntry } from '../../ledger/journal/posting.ts'
import { reconciliationAudit } from '../../reports/reconciliationAudit.ts'
import { createExpense } from '../expenses.ts'
import { createInvoice } from '../invoices/creation.ts'
import { getInvoice, type InvoiceAnswer } from '../invoices/reading.ts'
import { voidInvoice } from '../invoices/voiding.ts'
import { createReturn } from '../returns/creation.ts'
import { getInvoiceReturnableItems } from '../returns/returnable.ts'
import { SIDES, type TradeSide } from '../sides.ts'
import { openInvoices } from './openInvoices.ts'
import { paymentList, type Voucher } from './reading.ts'
import { visibleTo } from './visible.ts'
import { createPayment, getPayment, getPayments, voidPayment } from './vouchers.ts'

const ctx = ctxOf()
seedDefaultAccounts(COMPANY)
createFiscalYear(ctx, { name: '2026', start_date: '2026-01-01', end_date: '2026-12-31' })
const idOf = (code: string) => getAccountByCode(COMPANY, code)?.id as string

let party = 0
let partyId: string
beforeEach(() => {
  partyId = `party_${++party}`
  for (const { parties } of Object.values(SIDES))
    insertRow(parties, { id: partyId, company_id: COMPANY, code: partyId, name: 'شركة الأمل' })
})

const invoice = (side: TradeSide, invoice_date: string, price: number) =>
  createInvoice(ctx, side, {
    [side.partyId]: partyId,
    invoice_date,
    items: [{ [side.priceColumn]: price, tax_rate: 0 }],
    auto_post: true,
  })

const balanceOf = ({ parties }: TradeSide) =>
  db.get<{ balance: number }>(`SELECT balance FROM ${parties} WHERE id = ?`, partyId)?.balance

const codesOf = (entryId: string | null) =>
  db
    .all<{ code: string; debit: number }>(
      `SELECT code, debit FROM journal_lines line JOIN accounts ON accounts.id = account_id
       WHERE entry_id = ? ORDER BY line.rowid`,
      entryId,
    )
    .map(({ code }) => code)

for (const side of Object.values(SIDES)) {
  const pay = (data: RequestData) => createPayment(ctx, { type: side.voucher, date: '2026-03-01', ...data })
  const stateOf = (id: string) => {
    const found = getInvoice(COMPANY, side, id)
    return [found?.status, found?.paid_amount, found?.remaining_amount]
  }

  describe(`a payment for invoices of ${side.name}`, () => {
    it('pays the oldest invoices first, and voiding it restores them', async () => {
      const [young, old] = [invoice(side, '2026-02-01', 80), invoice(side, '2026-01-05', 100)]
      const voucher = pay({ party_id: partyId, amount: '150' })
      assert.deepEqual(
        [stateOf(old.id), stateOf(young.id)],
        [
          ['PAID', 100, 0],
          ['POSTED', 50, 30],
        ],
      )
      assert.deepEqual([voucher.invoice_id, voucher.invoice_number], [old.id, old.invoice_number])
      const { invoice_total_amount, invoice_paid_amount, invoice_remaining_amount } = voucher
      assert.deepEqual([invoice_total_amount, invoice_paid_amount, invoice_remaining_amount], [100, 100, 0])
      assert.match(voucher.journal_entry_number ?? '', /^JE-(REC|PAY)-2026-\d{4}$/)
      assert.equal(balanceOf(side), 30)
      assertBooksAgree('payment')

      assert.match(voidPayment(ctx, voucher.id, 'شيك مرتد').notes ?? '', /\[تم الإلغاء: شيك مرتد\]$/)
      const partyAccount = db.get<{ id: string }>(
        `SELECT account_id AS id FROM ${side.parties} WHERE id = ?`,
        partyId,
      )
      const { rows } = await getGeneralLedger(COMPANY, { accountId: partyAccount?.id })
      assert.match(rows.at(-1)?.description ?? '', /لإلغاء السند (REC|PAY)-[\d-]+: شيك مرتد$/)
      assert.deepEqual(
        [stateOf(old.id), stateOf(young.id)],
        [
          ['POSTED', 0, 100],
          ['POSTED', 0, 80],
        ],
      )
      assert.equal(balanceOf(side), 180)
      assertBooksAgree('void')
      assert.throws(() => voidPayment(ctx, voucher.id, ''), { message: 'السند ملغى بالفعل.' })
    })

    it('pays as many invoices as its amount covers', () => {
      const all = Array.from({ length: 12 }, () => invoice(side, '2026-01-05', 10))
      pay({ party_id: partyId, amount: 105 })
      assert.deepEqual(
        all.map(({ id }) => stateOf(id)[2]),
        [...Array(10).fill(0), 5, 10],
      )
      pay({ party_id: partyId, amount: 20 })
      assert.deepEqual(openInvoices(COMPANY, side, partyId), [])
      assert.equal(balanceOf(side), -5)
    })

    it('pays the named invoice first, only that one if requested, and leaves the rest as a credit', () => {
      const [old, named] = [invoice(side, '2026-01-05', 100), invoice(side, '2026-02-01', 80)]
      pay({ reference: named.invoice_number, amount: 90, skip_auto_settle: true })
      assert.deepEqual(
        [stateOf(named.id), stateOf(old.id)],
        [
          ['PAID', 80, 0],
          ['POSTED', 0, 100],
        ],
      )
      pay({ invoiceId: old.id, amount: 200 })
      assert.deepEqual([stateOf(old.id), balanceOf(side)], [['PAID', 100, 0], -110])
      assertBooksAgree()
    })

    it('is refused for drafts, paid invoices and invoices of other parties', () => {
      const paid = invoice(side, '2026-01-05', 100)
      const draft = createInvoice(ctx, side, { items: [{ [side.priceColumn]: 5 }] })
      pay({ invoice_id: paid.id, amount: 100 })
      insertRow(side.parties, {
        id: `strange_${partyId}`,
        company_id: COMPANY,
        code: `S${party}`,
        name: 'آخر',
      })
      insertRow(side.parties, { id: `theirs_${partyId}`, company_id: OTHER_COMPANY, code: 'X', name: 'غريب' })
      const open = invoice(side, '2026-01-05', 100)
      const refusals: [RequestData, RegExp][] = [
        [{ invoice_id: paid.id }, /بحالة \(PAID\)/],
        [{ invoice_id: draft.id }, /بحالة \(DRAFT\)/],
        [{ invoice_id: 'none' }, /المرتبطة غير موجودة/],
        [{ invoice_id: open.id, party_id: `strange_${partyId}` }, /لا تخص الطرف/],
        [{ party_id: `theirs_${partyId}` }, /غير موجود/],
        [{ party_id: partyId, amount: 0.004 }, /أكبر من الصفر/],
        [{ party_id: partyId, amount: Number.POSITIVE_INFINITY }, /أكبر من الصفر/],
        [{}, /يجب تحديد الحساب المالي/],
        [{ party_id: partyId, account_id: idOf('411000') }, /غير صالح/],
        [{ counter_account_id: idOf('121000'), account_id: idOf('121000') }, /الخزينة أو البنك نفسه/],
        [{ party_id: partyId, type: 'GIFT' }, /نوع السند غير صالح/],
      ]
      const before = db.get('SELECT COUNT(*) AS n FROM erp_payments')
      for (const [data, message] of refusals) assert.throws(() => pay({ amount: 10, ...data }), { message })
      assert.deepEqual(db.get('SELECT COUNT(*) AS n FROM erp_payments'), before)
    })

    it('can be voided after its invoice was voided or its entry reversed', () => {
      const voided = invoice(side, '2026-01-05', 100)
      const voucher = pay({ invoice_id: voided.id, amount: 100 })
      voidInvoice(ctx, side, voided.id, '')
      // Reversed in the journal, which earlier versions allowed.
      const internal = new InternalApproval()
      reverseJournalEntry(ctx, voucher.journal_entry_id as string, 'يدوي', { internal })
      voidPayment(ctx, voucher.id, '')
      assert.deepEqual(stateOf(voided.id), ['VOID', 100, 0])
      assert.equal(balanceOf(side), 0)
    })
  })
}

it('an invoice counts as paid when only a rounding remainder is left, which can still be paid', () => {
  for (const [decimals, rest, status] of [
    ['2', 0.01, 'PAID'],
    ['3', 0.001, 'POSTED'],
  ] as const) {
    settings.write(COMPANY, 'number_decimal_places', decimals, 'general')
    const { id } = invoice(SIDES.sales, '2026-01-05', 100)
    const pay = (amount: number) =>
      createPayment(ctx, { type: 'CUSTOMER_RECEIPT', date: '2026-03-01', invoice_id: id, amount })
    const state = () => {
      const { status, remaining_amount } = getInvoice(COMPANY, SIDES.sales, id) as InvoiceAnswer
      return [status, remaining_amount]
    }
    pay(100 - rest)
    assert.deepEqual(state(), [status, rest])
    pay(rest)
    assert.deepEqual(state(), ['PAID', 0])
    assert.throws(() => pay(rest), /\(PAID\)/)
  }
  settings.write(COMPANY, 'number_decimal_places', '2', 'general')

  // A remaining cent of an old invoice takes nothing from a newer one.
  const [old, young] = [invoice(SIDES.sales, '2026-01-05', 100), invoice(SIDES.sales, '2026-01-06', 50)]
  const receive = (data: RequestData) =>
    createPayment(ctx, { type: 'CUSTOMER_RECEIPT', date: '2026-03-01', party_id: partyId, ...data })
  receive({ amount: 99.99, invoice_id: old.id })
  assert.equal(receive({ amount: 50 }).invoice_id, young.id)
  assert.equal(receive({ amount: 5 }).invoice_id, old.id)
  assert.deepEqual(openInvoices(COMPANY, SIDES.sales, partyId), [])
})

it('debt from the opening entry is paid before invoices that are not named', () => {
  for (const side of Object.values(SIDES)) {
    const isSale = side.name === 'sales'
    const account_id = (isSale ? ensureCustomerAccount : ensureSupplierAccount)(COMPANY, partyId)?.id ?? ''
    const [own, other] = isSale ? (['debit', 'credit'] as const) : (['credit', 'debit'] as const)
    createJournalEntry(ctx, {
      date: '2026-01-01',
      reference_type: 'OPENING',
      status: 'POSTED',
      lines: [
        { account_id, [own]: 5000 },
        { account_id: idOf('211000'), [other]: 5000 },
      ],
    })
    const [old, young] = [invoice(side, '2026-01-05', 1000), invoice(side, '2026-01-06', 1000)]
    const pay = (amount: number, invoice_id?: string) =>
      createPayment(ctx, { type: side.voucher, date: '2026-03-01', party_id: partyId, amount, invoice_id })
    const open = () => openInvoices(COMPANY, side, partyId).map((one) => [one.id, one.remaining_amount])
    pay(3000)
    pay(2500, young.id)
    assert.deepEqual(open(), [[old.id, 1000]])
    pay(600)
    assert.deepEqual(open(), [[old.id, 900]])
    assert.equal(balanceOf(side), 900)
  }
  assertBooksAgree()
})

it('invoices of earlier years are offered and paid like others', () => {
  const { id } = invoice(SIDES.sales, '2026-01-05', 100)
  const young = invoice(SIDES.sales, '2026-01-06', 100)
  db.run("UPDATE sales_invoices SET invoice_date = '2025-12-31' WHERE id = ?", id)
  const open = () => openInvoices(COMPANY, SIDES.sales, partyId).map((one) => [one.id, one.remaining_amount])
  assert.deepEqual(open(), [
    [id, 100],
    [young.id, 100],
  ])
  const voucher = createPayment(ctx, {
    type: 'CUSTOMER_RECEIPT',
    date: '2026-03-01',
    amount: 140,
    party_id: partyId,
  })
  assert.deepEqual(open(), [[young.id, 60]])
  for (const paid of [id, young.id])
    assert.deepEqual(
      getInvoice(COMPANY, SIDES.sales, paid)?.payments.map((one) => one.id),
      [voucher.id],
    )
})

it('vouchers of earlier versions without an entry or allocations can be voided', () => {
  const { id, invoice_number } = invoice(SIDES.purchases, '2026-01-05', 100)
  const cash = () => getAccountByCode(COMPANY, '121000')?.balance ?? 0
  const before = cash()
  const listed = JSON.stringify([{ invoiceId: id, invoiceNumber: '', type: 'PURCHASE', amount: 100 }])
  for (const paid of [{ invoice_id: id }, { invoice_number }, { applied_allocations: listed }]) {
    db.run(
      "UPDATE purchase_invoices SET paid_amount = 100, remaining_amount = 0, status = 'PAID' WHERE id = ?",
      id,
    )
    db.run('UPDATE suppliers SET balance = 0 WHERE id = ?', partyId)
    insertRow('erp_payments', {
      id: 'pmt_old',
      company_id: COMPANY,
      voucher_number: 'PAY-2019-0001',
      type: 'SUPPLIER_PAYMENT',
      date: '2026-01-06',
      party_id: partyId,
      party_name: '',
      account_id: idOf('121000'),
      amount: 100,
      ...paid,
    })
    recomputeVoucherAllocations(db)
    voidPayment(ctx, 'pmt_old', '')
    const freed = getInvoice(COMPANY, SIDES.purchases, id)
    assert.deepEqual([freed?.status, freed?.paid_amount, freed?.remaining_amount], ['POSTED', 0, 100])
    assert.deepEqual(
      freed?.payments.map((payment) => payment.id),
      ['pmt_old'],
    )
    assert.deepEqual([balanceOf(SIDES.purchases), cash() - before], [100, 100])
    db.run("DELETE FROM erp_payments WHERE id = 'pmt_old'")
    db.run('UPDATE accounts SET balance = ? WHERE id = ?', before, idOf('121000'))
  }
})

it('a payment booked to another account of the party pays no invoice', () => {
  const open = invoice(SIDES.sales, '2026-01-05', 100)
  ensureCustomerAccount(COMPANY, partyId)
  const advance = ensureCustomerAdvanceAccount(COMPANY, partyId)
  const voucher = createPayment(ctx, {
    type: 'CUSTOMER_RECEIPT',
    amount: 60,
    date: '2026-03-01',
    payment_method: 'CHEQUE',
    customerId: partyId,
    counterAccountId: advance?.id,
  })
  assert.deepEqual(codesOf(voucher.journal_entry_id), ['121004', advance?.code])
  assert.deepEqual([balanceOf(SIDES.sales), getInvoice(COMPANY, SIDES.sales, open.id)?.paid_amount], [100, 0])
  assertBooksAgree('an advance')
  voidPayment(ctx, voucher.id, '')
  assert.equal(balanceOf(SIDES.sales), 100)
  assertBooksAgree('its void')
})

it('a payment for an invoice is booked to the account of its party, even if another was chosen', () => {
  const { id, invoice_number } = invoice(SIDES.sales, '2026-01-05', 100)
  const pay = (data: RequestData) =>
    createPayment(ctx, {
      type: 'CUSTOMER_RECEIPT',
      date: '2026-03-01',
      amount: 40,
      counterAccountId: idOf('421000'),
      ...data,
    })
  const { party_name, journal_entry_id } = pay({ invoiceId: id })
  assert.deepEqual([party_name, balanceOf(SIDES.sales)], ['شركة الأمل', 60])
  assert.equal(codesOf(journal_entry_id).includes('421000'), false)
  // A reference to an invoice can be a mere remark, so the chosen account counts.
  const { counter_account_code } = pay({ reference: invoice_number })
  assert.deepEqual([counter_account_code, balanceOf(SIDES.sales)], ['421000', 60])
  assertBooksAgree()
})

it('a voucher keeps the name of its party and also shows the present one', () => {
  const { id } = invoice(SIDES.purchases, '2026-01-05', 100)
  const payment = createPayment(ctx, {
    type: 'SUPPLIER_PAYMENT',
    date: '2026-03-01',
    amount: 40,
    invoiceId: id,
  })
  const namesOf = ({ party_name, current_party_name } = getPayment(COMPANY, payment.id) ?? payment) => [
    party_name,
    current_party_name,
  ]
  assert.deepEqual(namesOf(), ['شركة الأمل', null])
  db.run("UPDATE suppliers SET name = 'الأمل للتجارة' WHERE id = ?", partyId)
  assert.deepEqual(namesOf(), ['شركة الأمل', 'الأمل للتجارة'])
})

it('a voucher can name an account instead of a party', () => {
  const voucher = createPayment(ctx, {
    type: 'CUSTOMER_RECEIPT',
    amount: 25,
    date: '2026-03-01',
    party_id: idOf('421000'),
  })
  const { account_code, counter_account_code, party_name, display_description } = voucher
  assert.deepEqual([account_code, counter_account_code], ['121000', '421000'])
  assert.equal(display_description, `سند قبض - ${party_name}`)
  assertBooksAgree()
})

it('sellers and buyers see the vouchers of their side, and sums of these only', () => {
  const [receipt, payment] = [{ type: 'CUSTOMER_RECEIPT' }, { type: 'SUPPLIER_PAYMENT' }]
  const wages = idOf('321000')
  const unnamed = (side: TradeSide) =>
    createInvoice(ctx, side, {
      items: [{ quantity: 2, [side.priceColumn]: 50, tax_rate: 0 }],
      auto_post: true,
    }).id
  const cases: [RequestData, seenBy?: TradeSide['name']][] = [
    [{ ...payment, counter_account_id: ensureCustomerAccount(COMPANY, partyId)?.id }, 'sales'],
    [{ ...payment, counter_account_id: ensureCustomerAdvanceAccount(COMPANY, partyId)?.id }, 'sales'],
    [{ ...receipt, counter_account_id: ensureSupplierAccount(COMPANY, partyId)?.id }, 'purchases'],
    [{ ...receipt, party_id: partyId }, 'sales'],
    [{ ...payment, party_id: partyId, party_type: 'CUSTOMER' }, 'sales'],
    [{ ...receipt, invoice_id: unnamed(SIDES.sales) }, 'sales'],
    [{ ...receipt, party_id: idOf('421000') }, 'sales'],
    [{ ...receipt, counter_account_id: ensureCustomerAdvanceAccount(COMPANY, partyId)?.id }, 'sales'],
    [{ ...payment, party_id: partyId }, 'purchases'],
    [{ ...payment, invoice_id: unnamed(SIDES.purchases) }, 'purchases'],
    [{ ...receipt, counter_account_id: idOf('211000') }],
    [{ ...payment, party_id: wages }],
    [{ ...payment, counter_account_id: wages }],
  ]
  const vouchers = cases.map(([data, seenBy]) => ({ ...createPayment(ctx, { ...data, amount: 7 }), seenBy }))
  for (const side of Object.values(SIDES)) {
    const original_invoice_id = unnamed(side)
    createPayment(ctx, { type: side.voucher, invoice_id: original_invoice_id, amount: 100 })
    const [line] = getInvoiceReturnableItems(COMPANY, side, original_invoice_id).lines
    const lines = [{ original_line_id: line?.id, loose_quantity: 1 }]
    const refund = { refund_method: 'CASH', reason: 'تالف', auto_post: true }
    const { payment_voucher_id } = createReturn(ctx, side, { original_invoice_id, lines, ...refund })
    vouchers.push({ ...(getPayment(COMPANY, payment_voucher_id as string) as Voucher), seenBy: side.name })
  }

  for (const [permissions, ...sides] of [
    [['sales.collection.view'], 'sales'],
    [['purchasing.invoice.post'], 'purchases'],
    [['sales.collection.view', 'purchasing.invoice.cancel'], 'sales', 'purchases'],
    [['accounting.journal.view'], 'sales', 'purchases', undefined],
  ] as const) {
    const visible = visibleTo({ user: {}, roles: [], permissions })
    const list = paymentList(COMPANY, undefined, visible)
    const seen = new Set(list.all().map(({ id }) => id))
    for (const { id, seenBy, display_description } of vouchers) {
      const isSeen = sides.some((name) => name === seenBy)
      assert.deepEqual(
        [seen.has(id), Boolean(getPayment(COMPANY, id, visible))],
        [isSeen, isSeen],
        display_description,
      )
    }
    const [figures] = list.figures()
    const posted = (type: string) => list.all().filter((one) => one.status === 'POSTED' && one.type === type)
    assert.deepEqual(figures, {
      count: seen.size,
      received: sum(posted('CUSTOMER_RECEIPT'), 'amount'),
      paid: sum(posted('SUPPLIER_PAYMENT'), 'amount'),
    })
  }
})

it('receipts and payments are numbered separately and listed with the latest first', () => {
  const all = getPayments(COMPANY)
  const receipts = getPayments(COMPANY, 'CUSTOMER_RECEIPT')
  assert.ok(all.length > receipts.length && receipts.length > 3)
  assert.deepEqual(
    receipts.map(({ payment_number }) => payment_number),
    receipts.map((_, i) => `REC-2026-${String(receipts.length - i).padStart(4, '0')}`),
  )
  assert.deepEqual(getPayments(COMPANY, 'GIFT'), [])
  const moved = (type: string) =>
    sum(
      all.filter((voucher) => voucher.type === type && voucher.status === 'POSTED'),
      'amount',
    )
  assert.deepEqual(
    [...paymentList(COMPANY).figures()],
    [{ count: all.length, received: moved('CUSTOMER_RECEIPT'), paid: moved('SUPPLIER_PAYMENT') }],
  )
  assert.equal(getPayment(OTHER_COMPANY, all[0]?.id as string), undefined)
})

it('an expense is booked to the account that matches its category', () => {
  const cases: [RequestData, debited: string, credited: string][] = [
    [{ category: 'إيجارات وصيانة' }, '322000', '121000'],
    [{ category: 'فاتورة كهرباء', payment_method: 'TRANSFER' }, '323000', '121004'],
    [{ category: 'متنوع' }, '320000', '121000'],
    [{ category: 'رواتب', account_id: idOf('328000') }, '328000', '121000'],
    [{ category: 'إيجارات', payment_account_id: idOf('121001') }, '322000', '121001'],
    // The account of this category was deleted.
    [{ category: 'نثريات' }, '320000', '121000'],
  ]
  db.run("DELETE FROM accounts WHERE code = '329000'")
  for (const [data, ...codes] of cases) {
    const { id, expense_number } = createExpense(ctx, { amount: '12.5', date: '2026-03-01', ...data })
    const entry = db.get<{ id: string; entry_number: string }>(
      'SELECT id, entry_number FROM journal_entries WHERE reference_id = ?',
      id,
    )
    assert.deepEqual([entry?.entry_number, codesOf(entry?.id ?? null)], [`JE-${expense_number}`, codes])
  }
  assertBooksAgree()
  const supplier = ensureSupplierAccount(COMPANY, partyId)
  const { id } = createExpense(ctx, { amount: 5, date: '2026-03-01', account_id: supplier?.id })
  assert.equal(balanceOf(SIDES.purchases), -5)
  const entry = db.get<{ id: string }>('SELECT id FROM journal_entries WHERE reference_id = ?', id)
  reverseJournalEntry(ctx, entry?.id as string)
  assertBooksAgree('an expense on the account of a supplier, and its reversal')
  for (const amount of [0, -5, 'x', undefined])
    assert.throws(() => createExpense(ctx, { amount }), {
      message: 'مبلغ المصروف يجب أن يكون أكبر من الصفر.',
    })
})

it('invoices without a party are booked on a shared account and cannot be overpaid', async () => {
  for (const side of Object.values(SIDES)) {
    const { id } = createInvoice(ctx, side, {
      invoice_date: '2026-03-01',
      auto_post: true,
      items: [{ [side.priceColumn]: 80, tax_rate: 0 }],
    })
    const pay = (amount: number) =>
      createPayment(ctx, {
        type: side.voucher,
        date: '2026-03-02',
        amount,
        invoice_id: id,
        party_id: partyId,
      })
    const { customerReconciliation, supplierReconciliation } = await reconciliationAudit(COMPANY, 2)
    assert.deepEqual([customerReconciliation.difference, supplierReconciliation.difference], [0, 0])
    const message = 'مبلغ السداد المدخل (100) أكبر من إجمالي الفاتورة (80).'
    assert.throws(() => pay(100), { message })
    // The balance of the party that has paid does not change.
    const voucher = pay(50)
    assert.ok(codesOf(voucher.journal_entry_id).includes(side.sharedAccountCodes[0]))
    assert.deepEqual([voucher.party_name, voucher.party_id, balanceOf(side)], ['شركة الأمل', null, 0])
    assert.throws(() => pay(31), /أكبر من المتبقي من الفاتورة \(30\)/)
    pay(30)
  }
  assertBooksAgree('payments of a party for an invoice without one')
  // Goods received without an invoice.
  createJournalEntry(ctx, {
    date: '2026-03-03',
    status: 'POSTED',
    lines: [
      { account_id: getAccountByCode(COMPANY, '123000')?.id as string, debit: 30 },
      { account_id: getAccountByCode(COMPANY, '2310000')?.id as string, credit: 30 },
    ],
  })
  assert.equal((await reconciliationAudit(COMPANY, 2)).supplierReconciliation.difference, 0)
})

it('the opening balance of a later year is paid together with the invoices that it comes from', () => {
  const sides = Object.values(SIDES).map((side) => ({ side, old: invoice(side, '2026-01-05', 1000) }))
  const next = { name: '2027', start_date: '2027-01-01', end_date: '2027-12-31' }
  makeActive(COMPANY, createFiscalYear(ctx, next).id)
  for (const { side, old } of sides) {
    const { account_id = '' } =
      db.get<{ account_id: string }>(`SELECT account_id FROM ${side.parties} WHERE id = ?`, partyId) ?? {}
    const [own, other] = side.name === 'sales' ? ['debit', 'credit'] : ['credit', 'debit']
    createJournalEntry(ctx, {
      date: '2027-01-01',
      reference_type: 'OPENING',
      status: 'POSTED',
      lines: [
        { account_id, [own as string]: 1000 },
        { account_id: idOf('211000'), [other as string]: 1000 },
      ],
    })
    createPayment(ctx, { type: side.voucher, date: '2027-01-10', party_id: partyId, amount: 600 })
    assert.deepEqual(
      openInvoices(COMPANY, side, partyId).map((one) => [one.id, one.remaining_amount]),
      [[old.id, 400]],
    )
  }
})
