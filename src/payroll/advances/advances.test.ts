import assert from 'node:assert/strict'
import { beforeEach, describe, it } from 'node:test'
import { assertBooksAgree } from '../../../tests/books.ts'
import { CLERK, COMPANY, ctxOf, OTHER_ADMIN } from '../../../tests/harness.ts'
import { db } from '../../db/connections.ts'
import { insertRow } from '../../db/rows.ts'
import type { RequestData } from '../../http/requestFields.ts'
import { getAccountByCode } from '../../ledger/chart/accounts.ts'
import { seedDefaultAccounts } from '../../ledger/chart/template.ts'
import { createFiscalYear } from '../../ledger/fiscal/years.ts'
import { getCompensationAuditLogs } from '../auditLog.ts'
import { type EmployeeAdvance, getEmployeeAdvance, getEmployeeAdvances } from './advances.ts'
import { reopenDeductions } from './book.ts'
import { approveEmployeeAdvance, rejectEmployeeAdvance } from './decisions.ts'
import { disburseEmployeeAdvance } from './disbursement.ts'
import { overrideAdvanceInstallment, reviewAdvanceInstallmentForPayroll } from './installments.ts'
import { recordAdvanceRepayment } from './repayment.ts'
import { createEmployeeAdvance } from './requests.ts'
import { reverseEmployeeAdvance } from './reversal.ts'
import { buildAdvanceInstallmentSchedule } from './schedule.ts'

const ctx = ctxOf()
const refused = (work: () => unknown, message: string | RegExp) => assert.throws(work, { message })

seedDefaultAccounts(COMPANY)
createFiscalYear(ctx, { name: '2026', start_date: '2026-01-01', end_date: '2026-12-31' })

beforeEach(() => {
  const tables =
    'employee_advances hr_compensation_audit_logs account_days journal_lines journal_entries employees'
  for (const table of tables.split(' ')) db.run(`DELETE FROM ${table}`)
  db.run("DELETE FROM accounts WHERE code LIKE '235_%'")
  db.run('UPDATE accounts SET balance = 0, is_active = 1')
  insertRow('employees', { id: 'mona', company_id: COMPANY, code: 'E1', name: "منى <b>'", status: 'ACTIVE' })
})

/** Requests 1000 in four instalments, the first of which is due on 1 April. */
const request = (data: RequestData = {}) =>
  createEmployeeAdvance(ctx, {
    employee_id: 'mona',
    principal_amount: 1000,
    installments_count: 4,
    treasury_account_id: '121000',
    repayment_start_date: '2026-04-01',
    ...data,
  })

const lend = (data: RequestData = {}) => disburseEmployeeAdvance(ctx, request(data).id, data)

const repay = (id: string, data: RequestData = {}) => recordAdvanceRepayment(ctx, id, data)

/** Remaining amount and status of each instalment. */
const plan = ({ installments }: EmployeeAdvance) =>
  installments.map(({ remaining_amount, status }) => `${remaining_amount} ${status}`)

const installmentId = ({ installments }: EmployeeAdvance, number: number) =>
  installments[number - 1]?.id ?? ''

const read = (id: string) => getEmployeeAdvance(ctx, id) as EmployeeAdvance

const balance = (code: string) => getAccountByCode(COMPANY, code)?.balance

describe('a repayment schedule', () => {
  it('is due on the same day of each month, in equal parts with an exact sum', () => {
    const cases: [principal: number, count: number, start: string, ...expected: string[]][] = [
      [1000, 3, '2025-01-31', '2025-01-31 333.33', '2025-02-28 333.33', '2025-03-31 333.34'],
      [10, 3, '2025-01-30', '2025-01-30 3.33', '2025-02-28 3.33', '2025-03-30 3.34'],
      [50, 2, '2024-12-31', '2024-12-31 25', '2025-01-31 25'],
      [
        4.35,
        5,
        '2024-02-29',
        ...['02', '03', '04', '05'].map((month) => `2024-${month}-29 0.86`),
        '2024-06-29 0.91',
      ],
    ]
    for (const [principalAmount, installmentsCount, repaymentStartDate, ...expected] of cases) {
      const schedule = buildAdvanceInstallmentSchedule({
        principalAmount,
        installmentsCount,
        repaymentStartDate,
        decimals: 2,
      })
      assert.deepEqual(
        schedule.map(({ due_date, scheduled_amount }) => `${due_date} ${scheduled_amount}`),
        expected,
      )
      const [{ payroll_month, payroll_year, due_date } = { due_date: '' }] = schedule
      assert.deepEqual([payroll_year, payroll_month], due_date.split('-').map(Number).slice(0, 2))
    }
  })
})

describe('an advance', () => {
  it('is refused for inactive employees and invalid terms', () => {
    const refusals: [RequestData, string | RegExp][] = [
      [{ request_date: '2025-12-31', employee_id: '' }, 'يرجى اختيار الموظف لطلب السلفة.'],
      [{ employee_id: 'x' }, 'الموظف المحدد غير موجود.'],
      [{ principal_amount: 0 }, 'مبلغ السلفة يجب أن يكون أكبر من الصفر.'],
      [{ principal_amount: '12,5' }, 'قيمة الحقل (أصل السلفة) غير صحيحة: 12,5'],
      [{ installments_count: 61 }, 'عدد أقساط السلفة لا يمكن أن يتجاوز 60 قسطاً شهرياً.'],
      [{ repayment_start_date: '2026-03-14' }, /^تاريخ بداية سداد الأقساط/],
      [{ repayment_start_date: '2026-13-01' }, 'صيغة تاريخ بداية السداد غير صحيحة (YYYY-MM-DD).'],
      [{ repayment_start_date: '9999-12-01' }, /^صيغة تاريخ بداية السداد/],
      [{ treasury_account_id: 'x' }, /^حساب الخزينة\/البنك/],
    ]
    for (const [data, message] of refusals) refused(() => request(data), message)
    db.run('UPDATE employees SET is_active = 0')
    refused(() => request(), /حالته غير نشطة \/ منتهي الخدمة/)
    assert.deepEqual(getEmployeeAdvances(ctx, {}), [])
  })

  it('gets a code, the account of the employee and default values', () => {
    const { code, employee_account_code, status, remaining_balance, installment_amount } = request()
    assert.deepEqual(
      [code, employee_account_code, status, remaining_balance, installment_amount],
      ['ADV-0001', '235001', 'PENDING', 1000, 250],
    )
    db.run("UPDATE employee_advances SET code = 'ADV-0007'")
    const cases: [RequestData, type: string, count: number, deducts: number][] = [
      [{ installments_count: 'x', advance_type: 'GIFT' }, 'SALARY_ADVANCE', 1, 1],
      [{ installments_count: 0, auto_deduct_payroll: false }, 'SALARY_ADVANCE', 1, 0],
      [{ installments_count: 60, auto_deduct_from_payroll: 'no' }, 'SALARY_ADVANCE', 60, 1],
    ]
    for (const [data, ...expected] of cases) {
      const { advance_type, installments_count, auto_deduct_from_payroll } = request(data)
      assert.deepEqual([advance_type, installments_count, auto_deduct_from_payroll], expected)
    }
    assert.deepEqual(
      getEmployeeAdvances(ctx, { search: '235001' })
        .map((one) => one.code)
        .sort(),
      ['ADV-0007', 'ADV-0008', 'ADV-0009', 'ADV-0010'],
    )
  })

  it('is approved or rejected only once', () => {
    const { id } = request()
    assert.deepEqual([approveEmployeeAdvance(ctx, id, { notes: 'نعم' }).status], ['APPROVED'])
    refused(
      () => approveEmployeeAdvance(ctx, id, {}),
      'لا يمكن اعتماد السلفة (ADV-0001) لأن حالتها الحالية هي (APPROVED).',
    )
    const rejected = rejectEmployeeAdvance(ctx, request().id, {})
    assert.deepEqual([rejected.remaining_balance, new Set(plan(rejected))], [0, new Set(['0 REVERSED'])])
    refused(() => disburseEmployeeAdvance(ctx, rejected.id, {}), /^لا يمكن صرف السلفة \(ADV-0002\)/)
    assert.equal(getEmployeeAdvances(ctx, {}).length, 2)
  })

  it('stays approved if its automatic disbursement fails', () => {
    const { id } = request({ treasury_account_id: '' })
    const approve = () => approveEmployeeAdvance(ctx, id, { auto_disburse: true })
    refused(approve, 'يرجى تحديد حساب الخزينة أو البنك المنصرف منه مبلغ السلفة.')
    assert.equal(read(id).status, 'APPROVED')
  })

  it('is disbursed from a cash account, with a journal entry', () => {
    const { id } = request()
    const { status, approved_by, transactions, treasury_account_code } = disburseEmployeeAdvance(ctx, id, {})
    assert.deepEqual([status, approved_by, treasury_account_code], ['DISBURSED', ctx.user.id, '121000'])
    assert.deepEqual(
      transactions.map((event) => [event.transaction_type, event.balance_after, event.notes]),
      [['DISBURSEMENT', 1000, "صرف السلفة رقم ADV-0001 للموظف منى <b>' (قيد رقم: JE-00001)"]],
    )
    assert.deepEqual([balance('125001'), balance('121000')], [1000, -1000])
    assertBooksAgree()
  })

  it('is disbursed only in an open fiscal year and from a valid account', () => {
    const { id } = request()
    const refusals: [RequestData, string | RegExp][] = [
      [{ disbursed_amount: -1 }, 'مبلغ صرف السلفة يجب أن يكون أكبر من الصفر.'],
      [{ disbursed_amount: 'ثمانمئة' }, /^قيمة الحقل \(المبلغ المصروف\) غير صحيحة/],
      [{ treasury_account_id: '121' }, /^لا يمكن الصرف من حساب رئيسي/],
      [{ disbursement_date: '2027-01-01' }, /2027-01-01/],
    ]
    for (const [data, message] of refusals) refused(() => disburseEmployeeAdvance(ctx, id, data), message)
    db.run('UPDATE fiscal_years SET is_closed = 1')
    refused(() => disburseEmployeeAdvance(ctx, id, {}), 'لا يمكن صرف سلفة موظف في سنة مالية مغلقة.')
    refused(() => request(), 'لا يمكن تسجيل طلب سلفة موظف في سنة مالية مغلقة.')
    db.run('UPDATE fiscal_years SET is_closed = 0')
    assert.deepEqual([read(id).status, balance('125001')], ['PENDING', 0])
  })

  it('is repaid by the disbursed amount, not the requested one', () => {
    for (const [disbursed_amount, part] of [
      [800, 200],
      [1200, 300],
      [0, 250],
    ] as const) {
      const advance = lend({ disbursed_amount })
      assert.deepEqual(plan(advance), Array(4).fill(`${part} SCHEDULED`))
      for (const _ of advance.installments) repay(advance.id)
      assert.deepEqual([read(advance.id).status, read(advance.id).remaining_balance], ['SETTLED', 0])
    }
  })
})

describe('a repayment', () => {
  it('pays the next instalment, or several', () => {
    const { id } = lend()
    assert.deepEqual(plan(repay(id)), ['0 PAID_DIRECT', ...Array(3).fill('250 SCHEDULED')])
    const { status, transactions, remaining_balance } = repay(id, { amount: 300 })
    assert.deepEqual(plan(read(id)), [
      '0 PAID_DIRECT',
      '0 PAID_DIRECT',
      '200 PARTIALLY_PAID',
      '250 SCHEDULED',
    ])
    assert.deepEqual([status, remaining_balance], ['PARTIALLY_REPAID', 450])
    assert.equal(transactions.at(-1)?.notes, 'سداد مباشر للقسط رقم 2')
    assert.equal(repay(id, { amount: 450 }).status, 'SETTLED')
    refused(() => repay(id), /^لا يمكن تسجيل سداد على السلفة \(ADV-0001\) لأن حالتها الحالية هي \(SETTLED\)/)
    assert.equal(db.all('SELECT 1 FROM journal_entries').length, 1)
  })

  it('pays a deferred instalment and names it', () => {
    const advance = lend()
    reviewAdvanceInstallmentForPayroll(ctx, installmentId(advance, 1), { approved: false })
    const { transactions, installments } = repay(advance.id)
    assert.deepEqual(plan(read(advance.id)).slice(0, 2), ['0 PAID_DIRECT', '250 SCHEDULED'])
    assert.deepEqual(
      [transactions.at(-1)?.installment_id, transactions.at(-1)?.notes],
      [installments[0]?.id, 'سداد مباشر للقسط رقم 1'],
    )
  })

  it('is refused for an invalid amount or instalment', () => {
    const { id, ...advance } = lend()
    repay(id, { installment_number: 1 })
    const refusals: [RequestData, string][] = [
      [{ installment_number: 9 }, 'القسط المحدد غير موجود في جدول السلفة.'],
      [{ installment_number: 'x' }, 'القسط المحدد غير موجود في جدول السلفة.'],
      [{ installment_id: 'x' }, 'القسط المحدد غير موجود في جدول السلفة.'],
      [
        { installment_id: advance.installments[0]?.id },
        'القسط رقم (1) مسدد أو مستقطع بالكامل مسبقاً. يمنع النظام ازدواجية الاستقطاع.',
      ],
      [{ amount: 0 }, 'مبلغ السداد / الاستقطاع يجب أن يكون أكبر من الصفر.'],
      [{ amount: 750.01 }, 'مبلغ السداد (750.01) يتجاوز الرصيد المتبقي للسلفة (750).'],
      [{ amount: 251, installment_number: 2 }, 'مبلغ السداد (251) يتجاوز المبلغ المتبقي للقسط رقم 2 (250).'],
    ]
    for (const [data, message] of refusals) refused(() => repay(id, data), message)
    assert.equal(read(id).remaining_balance, 750)
  })

  it('from payroll is deducted once per instalment, and undone when the payroll run is reversed', () => {
    const { id } = lend()
    const deduct = (installment_number: number) =>
      repay(id, { installment_number, transaction_type: 'PAYROLL_DEDUCTION', payroll_record_id: 'april' })
    deduct(1)
    repay(id, { installment_number: 2, amount: 50 })
    deduct(2)
    assert.deepEqual([read(id).remaining_balance, plan(read(id))[1]], [500, '0 DEDUCTED'])

    reopenDeductions(ctx, ['april'], 'PRUN-1')
    assert.deepEqual(plan(read(id)).slice(0, 2), ['250 SCHEDULED', '200 SCHEDULED'])
    assert.equal(read(id).remaining_balance, 950)
    refused(
      () => deduct(1),
      'تم تسجيل استقطاع لهذه السلفة في مسير الرواتب (april) مسبقاً. يمنع النظام الاستقطاع المزدوج.',
    )
  })
})

describe('an instalment', () => {
  const override = (advance: EmployeeAdvance, number: number, data: RequestData) =>
    overrideAdvanceInstallment(ctx, installmentId(advance, number), { reason: 'ظرف', ...data })

  it('can move to another month, where it waits for a review', () => {
    const advance = lend()
    const cases: [RequestData, ...(string | number)[]][] = [
      [{ payroll_month: 8 }, 8, 2026, '2026-04-01', 'DEFERRED'],
      [{ payroll_month: 4, payroll_year: '2027' }, 4, 2027, '2027-04-01', 'DEFERRED'],
      [{ due_date: '2026-06-15', status: 'SCHEDULED' }, 6, 2026, '2026-06-15', 'SCHEDULED'],
      [{ due_date: '2026-06-20', payroll_month: 7, status: 'x' }, 7, 2026, '2026-06-20', 'DEFERRED'],
    ]
    for (const [data, ...expected] of cases) {
      const [moved] = override(advance, 1, data).installments
      assert.deepEqual([moved?.payroll_month, moved?.payroll_year, moved?.due_date, moved?.status], expected)
    }
    const refusals: [RequestData, string | RegExp][] = [
      [{ reason: ' ' }, 'يرجى إدخال سبب تعديل / تأجيل القسط لتوثيقه في سجل المراجعة.'],
      [{ payroll_month: 13 }, 'قيمة الحقل (شهر الراتب) غير صحيحة: 13'],
      [{ due_date: '15/06/2026' }, /^التاريخ/],
      [{ scheduled_amount: 'x' }, /^قيمة الحقل/],
      [{ scheduled_amount: -1 }, 'لا يمكن تخفيض قيمة القسط لأقل من المبلغ المسدد منه فعلياً.'],
    ]
    for (const [data, message] of refusals) refused(() => override(advance, 1, data), message)
    const reviewed = reviewAdvanceInstallmentForPayroll(ctx, installmentId(advance, 1), {})
    assert.equal(reviewed.status, 'PENDING_PAYROLL_REVIEW')
  })

  it('with a changed amount is balanced by the last other open instalment', () => {
    const advance = lend()
    assert.deepEqual(plan(override(advance, 1, { scheduled_amount: 300 })), [
      '300 SCHEDULED',
      '250 SCHEDULED',
      '250 SCHEDULED',
      '200 SCHEDULED',
    ])
    const { installments } = override(advance, 4, { scheduled_amount: 250 })
    assert.deepEqual(
      [installments[2]?.scheduled_amount, installments[2]?.notes, installments[3]?.notes],
      [200, ' [توازن تلقائي مع تعديل القسط 4]', 'ظرف'],
    )
  })

  it('with a lower amount passes the rest to the next instalment, or to a new one', () => {
    const months = ({ installments }: EmployeeAdvance) =>
      installments.map((one) => `${one.due_date.slice(0, 7)} ${one.remaining_amount} ${one.status}`)
    const whole = lend({ principal_amount: 3500, installments_count: 1, repayment_start_date: '2026-12-31' })
    const split = override(whole, 1, { scheduled_amount: 1000 })
    assert.deepEqual(months(split), ['2026-12 1000 SCHEDULED', '2027-01 2500 SCHEDULED'])
    assert.deepEqual([split.installments_count, split.installments[1]?.due_date], [2, '2027-01-31'])

    const parts = lend()
    reviewAdvanceInstallmentForPayroll(ctx, installmentId(parts, 2), { approved: false })
    override(parts, 1, { scheduled_amount: 100 })
    // Deferred and earlier instalments do not take the rest.
    assert.deepEqual(months(override(parts, 4, { scheduled_amount: 50 })), [
      '2026-04 100 SCHEDULED',
      '2026-05 250 DEFERRED',
      '2026-06 400 SCHEDULED',
      '2026-07 50 SCHEDULED',
      '2026-08 200 SCHEDULED',
    ])
  })

  it('cannot be changed once it is paid', () => {
    const advance = lend()
    repay(advance.id)
    refused(
      () => override(advance, 1, {}),
      'لا يمكن تعديل أو تأجيل القسط رقم (1) لأن حالته الحالية هي (PAID_DIRECT).',
    )
    refused(
      () => reviewAdvanceInstallmentForPayroll(ctx, installmentId(advance, 1), {}),
      'لا يمكن تغيير حالة مراجعة القسط لأن حالته الحالية هي (PAID_DIRECT).',
    )
  })

  it('accepts a repayment above the total of a shortened schedule', () => {
    const advance = lend({ installments_count: 1 })
    db.run('UPDATE employee_advance_installments SET scheduled_amount = 800, remaining_amount = 800')
    const settled = repay(advance.id, { amount: 1000 })
    assert.deepEqual(
      [settled.status, settled.remaining_balance, plan(settled)],
      ['SETTLED', 0, ['0 PAID_DIRECT']],
    )
  })
})

describe('reversing an advance', () => {
  it('reverses the disbursement and closes the open instalments', () => {
    const { id } = lend()
    repay(id)
    repay(id, { amount: 50 })
    refused(() => reverseEmployeeAdvance(ctx, id, { reason: ' ' }), 'يرجى إدخال سبب عكس / إلغاء السلفة.')
    const reversed = reverseEmployeeAdvance(ctx, id, { reversal_reason: 'خطأ' })
    assert.deepEqual(plan(reversed), ['0 PAID_DIRECT', ...Array(3).fill('0 REVERSED')])
    assert.deepEqual(
      [reversed.status, reversed.remaining_balance, reversed.repaid_amount],
      ['REVERSED', 0, 300],
    )
    const { amount, notes } = reversed.transactions.at(-1) ?? {}
    assert.deepEqual([amount, notes], [700, 'عكس وإلغاء السلفة: خطأ'])
    assert.deepEqual([balance('125001'), balance('121000')], [0, 0])
    assertBooksAgree()
    const entries = db.all<{ status: string; reference_type: string }>(
      'SELECT status, reference_type FROM journal_entries ORDER BY entry_number',
    )
    assert.deepEqual(entries, [
      { status: 'POSTED', reference_type: 'EMPLOYEE_ADVANCE_DISBURSEMENT' },
      { status: 'POSTED', reference_type: 'EMPLOYEE_ADVANCE_DISBURSEMENT_REVERSAL' },
    ])
    refused(() => reverseEmployeeAdvance(ctx, id, {}), 'سجل السلفة معكوس / ملغى مسبقاً.')
    const listed = (filters = {}) => getEmployeeAdvances(ctx, filters).length
    assert.deepEqual(
      [listed(), listed({ include_reversed: 'true' }), listed({ include_reversed: '1' })],
      [0, 0, 1],
    )
    const acts = getCompensationAuditLogs(ctx, { employee_id: 'mona' }).map(({ action }) => action)
    assert.deepEqual(acts, ['REVERSE', 'REPAY', 'REPAY', 'DISBURSE', 'CREATE'])
  })

  it('creates no journal entry without a disbursement, and changes nothing if posting fails', () => {
    assert.equal(reverseEmployeeAdvance(ctx, request().id, {}).transactions[0]?.amount, 1000)
    assert.equal(db.all('SELECT 1 FROM journal_entries').length, 0)
    const { id } = lend()
    db.run("UPDATE accounts SET is_active = 0 WHERE code = '121000'")
    refused(() => reverseEmployeeAdvance(ctx, id, {}), /معطل حالياً/)
    assert.deepEqual([read(id).status, plan(read(id))[0]], ['DISBURSED', '250 SCHEDULED'])
  })
})

it('advances are accessible only within their company and with permission', () => {
  const advance = lend()
  const [stranger, clerk] = [ctxOf(OTHER_ADMIN), ctxOf(CLERK)]
  const { id } = advance
  const installment = installmentId(advance, 1)
  assert.equal(getEmployeeAdvance(stranger, id), undefined)
  assert.deepEqual(getEmployeeAdvances(stranger, { include_reversed: '1' }), [])
  for (const work of [
    approveEmployeeAdvance,
    disburseEmployeeAdvance,
    recordAdvanceRepayment,
    reverseEmployeeAdvance,
  ]) {
    refused(() => work(stranger, id, {}), 'سجل السلفة غير موجود.')
    assert.throws(() => work(clerk, id, {}), { status: 403 })
  }
  refused(() => overrideAdvanceInstallment(stranger, installment, {}), 'قسط السلفة غير موجود.')
  refused(() => reviewAdvanceInstallmentForPayroll(stranger, installment, {}), 'القسط غير موجود.')
})
