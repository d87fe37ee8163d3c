import assert from 'node:assert/strict'
import { beforeEach, describe, it, mock } from 'node:test'
import { CLERK, COMPANY, ctxOf, OTHER_ADMIN } from '../../../tests/harness.ts'
import { db } from '../../db/connections.ts'
import { insertRow } from '../../db/rows.ts'
import type { RequestData } from '../../http/requestFields.ts'
import { recordCheckInOut, updateAttendanceRecord } from '../attendance/changes.ts'
import { createAttendanceRecord } from '../attendance/creation.ts'
import { createWorkShift } from '../shifts/maintenance.ts'
import { getEmployeeLeaveBalances } from './balances.ts'
import { approveLeaveRequest, rejectLeaveRequest, reverseLeaveRequest } from './decisions.ts'
import { runLeaveAccrual, upsertEmployeeLeaveBalance } from './grants.ts'
import { createLeaveRequest, getLeaveRequests } from './requests.ts'
import { getLeaveStatementPrintData } from './statement.ts'
import { createLeaveType, deleteLeaveType, updateLeaveType } from './typeMaintenance.ts'
import { getLeaveTypes } from './types.ts'

const ctx = ctxOf()
const refused = (work: () => unknown, message: string | RegExp) => assert.throws(work, { message })

/** A Sunday, which is a working day. */
const DAY = '2026-03-15'

beforeEach(() => {
  mock.timers.reset()
  mock.timers.enable({ apis: ['Date'], now: Date.parse('2026-03-20T10:00:00Z') })
  const tables = 'leave_requests employee_leave_balances leave_types attendance_records employees work_shifts'
  for (const table of tables.split(' ')) db.run(`DELETE FROM ${table}`)
  for (const [id, name] of Object.entries({ mona: 'منى', omar: 'عمر' }))
    insertRow('employees', { id, company_id: COMPANY, code: id, name, status: 'ACTIVE' })
})

/** Returns the id of a default leave type. */
function leaveTypeId(code: string): string {
  const type = getLeaveTypes(ctx, {}).find((found) => found.code === code)
  assert.ok(type)
  return type.id
}

const requestLeave = (data: RequestData = {}) =>
  createLeaveRequest(ctx, {
    employee_id: 'mona',
    leave_type_id: leaveTypeId('LVT-003'),
    start_date: DAY,
    ...data,
  })

function balance(code = 'LVT-003', year = '2026', employee_id = 'mona') {
  const found = getEmployeeLeaveBalances(ctx, { year, employee_id })
  const row = found.find(({ leave_type_code }) => leave_type_code === code)
  assert.ok(row)
  const { accrued_days, used_days, pending_days, remaining_balance } = row
  return [accrued_days, used_days, pending_days, remaining_balance]
}

const grant = (code: string, data: RequestData) =>
  upsertEmployeeLeaveBalance(ctx, { employee_id: 'mona', leave_type_id: leaveTypeId(code), ...data })

const register = () =>
  db.all<{ attendance_date: string; status: string }>(
    'SELECT attendance_date, status FROM attendance_records ORDER BY attendance_date, rowid',
  )

describe('leave types', () => {
  it('start with four default types and continue their codes', () => {
    const codes = () => getLeaveTypes(ctx, { status: 'ALL' }).map(({ code }) => code)
    assert.deepEqual(codes(), ['LVT-001', 'LVT-002', 'LVT-003', 'LVT-004'])
    assert.equal(createLeaveType(ctx, { name: 'حج', code: 'ANNUAL' }).code, 'ANNUAL')
    assert.equal(createLeaveType(ctx, { name: 'زواج' }).code, 'LVT-006')
    createLeaveType(ctx, { name: 'أمومة', code: 'lvt-9' })
    assert.equal(createLeaveType(ctx, { name: 'وفاة' }).code, 'LVT-010')
    refused(() => createLeaveType(ctx, { name: 'حج ' }), 'نوع الإجازة (حج) مسجل مسبقاً.')
    refused(
      () => createLeaveType(ctx, { name: 'x', code: 'LVT-001' }),
      'كود نوع الإجازة (LVT-001) مسجل مسبقاً.',
    )
    assert.deepEqual(
      getLeaveTypes(ctx, { search: 'sick' }).map(({ code }) => code),
      ['LVT-003'],
    )
  })

  it('use default policy values for missing or invalid ones', () => {
    const policies: [RequestData, days: number, rate: number, method: string][] = [
      [{}, 21, 1.75, 'ANNUAL_UPFRONT'],
      [{ annual_entitlement_days: '14', accrual_method: 'MONTHLY_ACCRUAL' }, 14, 1.17, 'MONTHLY_ACCRUAL'],
      [{ annual_entitlement_days: -3, accrual_method: 'WEEKLY' }, 0, 0, 'ANNUAL_UPFRONT'],
    ]
    for (const [data, ...expected] of policies) {
      const type = createLeaveType(ctx, { name: `نوع ${expected}`, ...data })
      const { annual_entitlement_days, accrual_rate_per_month, accrual_method } = type
      assert.deepEqual([annual_entitlement_days, accrual_rate_per_month, accrual_method], expected)
    }
  })

  it('pass a new entitlement to the balances of this year unless they were adjusted', () => {
    const casual = leaveTypeId('LVT-002')
    grant('LVT-002', { year: 2025 })
    grant('LVT-002', { employee_id: 'omar', manual_adjustment_days: 1 })
    assert.deepEqual(balance('LVT-002'), [6, 0, 0, 6])
    updateLeaveType(ctx, casual, { annual_entitlement_days: 8 })
    assert.deepEqual(balance('LVT-002'), [8, 0, 0, 8])
    assert.deepEqual(balance('LVT-002', '2025'), [6, 0, 0, 6])
    assert.deepEqual(balance('LVT-002', '2026', 'omar'), [6, 0, 0, 7])
  })

  it('keep their own monthly rate when they are renamed', () => {
    const annual = leaveTypeId('LVT-001')
    updateLeaveType(ctx, annual, { accrual_rate_per_month: 2 })
    assert.equal(updateLeaveType(ctx, annual, { name: 'إجازة اعتيادية' }).accrual_rate_per_month, 2)
    assert.equal(updateLeaveType(ctx, annual, { annual_entitlement_days: 30 }).accrual_rate_per_month, 2.5)
  })

  it('cannot be deleted while requests or balances refer to them', () => {
    refused(() => deleteLeaveType(ctx, leaveTypeId('LVT-001')), /^لا يمكن حذف نوع الإجازة الأساسي/)
    const { id } = createLeaveType(ctx, { name: 'إجازة حج', annual_entitlement_days: 15 })
    requestLeave()
    getEmployeeLeaveBalances(ctx, {})
    refused(() => deleteLeaveType(ctx, leaveTypeId('LVT-003')), /\(1\) طلب إجازة/)
    db.run(
      'UPDATE employee_leave_balances SET opening_balance = 2 WHERE leave_type_id = ?',
      leaveTypeId('LVT-002'),
    )
    refused(() => deleteLeaveType(ctx, leaveTypeId('LVT-002')), /أرصدة إجازات للموظفين مرتبطة به/)
    assert.equal(deleteLeaveType(ctx, id).message, 'تم حذف نوع الإجازة (إجازة حج) بنجاح.')
    refused(() => deleteLeaveType(ctx, id), 'نوع الإجازة غير موجود.')
  })
})

describe('balances', () => {
  it('are created when they are read, and written only when they change', () => {
    db.run("UPDATE employees SET status = 'TERMINATED' WHERE id = 'omar'")
    const listed = getEmployeeLeaveBalances(ctx, {})
    assert.deepEqual(
      listed.map(({ employee_id, accrued_days }) => [employee_id, accrued_days]),
      [0, 6, 14, 30].map((days) => ['mona', days]),
    )
    const changes = () => db.get<{ count: number }>('SELECT total_changes() AS count')?.count
    const before = changes()
    assert.deepEqual(getEmployeeLeaveBalances(ctx, { year: 'abc' }), listed)
    assert.equal(changes(), before)
    assert.equal(getEmployeeLeaveBalances(ctx, { employee_id: 'omar' }).length, 4)
  })

  it('accrue monthly, up to the annual entitlement', () => {
    const annual = leaveTypeId('LVT-001')
    const accrued = (months_elapsed: unknown) => {
      const { balances, monthsElapsed, updatedCount } = runLeaveAccrual(ctx, {
        months_elapsed,
        employee_id: 'mona',
        leave_type_id: annual,
      })
      return [monthsElapsed, updatedCount, balances[0]?.accrued_days]
    }
    grant('LVT-001', { manual_adjustment_days: 4 })
    const runs: [unknown, months: number, days: number][] = [
      [undefined, 3, 5.25],
      [6, 6, 10.5],
      [0, 12, 21],
      [-3, 1, 1.75],
      [20, 12, 21],
    ]
    for (const [months, ...expected] of runs) assert.deepEqual(accrued(months), [expected[0], 1, expected[1]])
    assert.deepEqual(balance('LVT-001'), [21, 0, 0, 25])
    const noted = db.get<{ old_values: string; new_values: string; business_code: string }>(
      `SELECT old_values, new_values, business_code FROM audit_logs
       WHERE action = 'RUN_LEAVE_ACCRUAL' ORDER BY rowid DESC`,
    )
    const kept = [noted?.old_values, noted?.new_values].map((values) => JSON.parse(values ?? '').accruedDays)
    assert.deepEqual([...kept, noted?.business_code], [1.75, 21, 'mona'])
    updateLeaveType(ctx, annual, { annual_entitlement_days: 14, accrual_rate_per_month: 1.17 })
    assert.deepEqual(accrued(12), [12, 1, 14])
    updateLeaveType(ctx, annual, { annual_entitlement_days: 24, accrual_rate_per_month: 0 })
    assert.deepEqual(accrued(2), [2, 1, 4])
    // The stored rate of 2.33 days is rounded.
    updateLeaveType(ctx, annual, { annual_entitlement_days: 28 })
    assert.deepEqual(
      [accrued(3), accrued(12)],
      [
        [3, 1, 7],
        [12, 1, 28],
      ],
    )
  })

  it('keep the 0 days that a user has entered until leave is accrued', () => {
    grant('LVT-002', { accrued_days: 0 })
    grant('LVT-002', { opening_balance: 2 })
    assert.deepEqual(balance('LVT-002'), [0, 0, 0, 2])
    updateLeaveType(ctx, leaveTypeId('LVT-002'), { annual_entitlement_days: 8 })
    assert.deepEqual(balance('LVT-002'), [0, 0, 0, 2])
    runLeaveAccrual(ctx, {})
    assert.deepEqual(balance('LVT-002'), [8, 0, 0, 10])
  })

  it('get the days of a type that grants them at the start of the year from now on', () => {
    assert.deepEqual(balance('LVT-001'), [0, 0, 0, 0])
    updateLeaveType(ctx, leaveTypeId('LVT-001'), { accrual_method: 'ANNUAL_UPFRONT' })
    assert.deepEqual(balance('LVT-001'), [21, 0, 0, 21])
  })

  it('refuse employees and leave types of other companies', () => {
    const theirs = getLeaveTypes(ctxOf(OTHER_ADMIN), {})[0]?.id
    refused(() => grant('LVT-001', { leave_type_id: theirs }), 'نوع الإجازة غير موجود.')
    refused(() => grant('LVT-001', { employee_id: 'nobody' }), 'الموظف غير موجود.')
    refused(() => grant('LVT-001', { employee_id: '' }), 'يرجى تحديد الموظف ونوع الإجازة لضبط الرصيد.')
    refused(() => getEmployeeLeaveBalances(ctxOf(CLERK), {}), /^غير مصرح/)
  })
})

describe('a leave request', () => {
  it('counts its days with or without weekends', () => {
    const shift = createWorkShift(ctx, {
      name: 'أسبوع',
      working_days: ['SUN', 'MON', 'TUE', 'WED', 'THU', 'SAT'],
    })
    db.run("UPDATE employees SET shift_id = ? WHERE id = 'omar'", shift.id)
    // Thursday to Sunday.
    const days = { start_date: '2026-03-12', end_date: DAY }
    const counts: [RequestData, number][] = [
      [{}, 1],
      [{ is_half_day: true }, 0.5],
      [days, 4],
      [{ ...days, exclude_weekends: true }, 2],
      [{ ...days, exclude_weekends: true, employee_id: 'omar' }, 3],
      [{ ...days, days_count: '3' }, 3],
      [{ ...days, days_count: -1 }, 4],
    ]
    for (const [data, count] of counts) {
      assert.equal(requestLeave(data).days_count, count)
      db.run('DELETE FROM leave_requests')
    }
  })

  it('is refused with invalid data', () => {
    const badDates = /^يرجى إدخال تاريخ بداية ونهاية الإجازة/
    const refusals: [RequestData, string | RegExp][] = [
      [{ employee_id: '' }, 'يرجى اختيار الموظف لطلب الإجازة.'],
      [{ leave_type_id: 'x' }, 'نوع الإجازة المحدد غير موجود.'],
      [{ start_date: '2026-02-30' }, badDates],
      [{ start_date: '2026-13-45', days_count: 3 }, badDates],
      [{ end_date: '2026-03-14' }, 'تاريخ نهاية الإجازة لا يمكن أن يكون قبل تاريخ بداية الإجازة.'],
      [{ end_date: '2026-03-16', is_half_day: true }, 'إجازة نصف اليوم يجب أن تكون في نفس التاريخ.'],
      [{ end_date: '9026-03-16', days_count: 1 }, /خمس سنوات/],
      [
        { start_date: '2026-03-13', end_date: '2026-03-14', exclude_weekends: true },
        'عدد أيام الإجازة يجب أن يكون أكبر من صفر.',
      ],
      [{ days_count: 15 }, /^رصيد الإجازات المتاح \(14 يوم\) غير كافٍ لطلب \(15 يوم\)/],
    ]
    for (const [data, message] of refusals) refused(() => requestLeave(data), message)
    db.run("UPDATE employees SET is_active = 0 WHERE id = 'omar'")
    refused(() => requestLeave({ employee_id: 'omar' }), /\(عمر\) لأن حالته غير نشطة/)
    updateLeaveType(ctx, leaveTypeId('LVT-002'), { is_active: false })
    refused(() => requestLeave({ leave_type_id: leaveTypeId('LVT-002') }), /غير نشط حالياً/)
  })

  it('overlaps only with rejected requests', () => {
    const first = requestLeave({ end_date: '2026-03-17' })
    const next = { leave_type_id: leaveTypeId('LVT-004'), start_date: '2026-03-17' }
    refused(() => requestLeave(next), /\(LVR-0001\) .+ \(2026-03-15\) إلى \(2026-03-17\) بحالة \(PENDING\)/)
    rejectLeaveRequest(ctx, first.id, {})
    assert.equal(requestLeave(next).code, 'LVR-0002')
  })
})

describe('a decision on a leave request', () => {
  it('moves days between pending, used and remaining', () => {
    const { id } = requestLeave({ days_count: 10 })
    assert.deepEqual(balance(), [14, 0, 10, 14])
    refused(() => requestLeave({ start_date: '2026-04-01', days_count: 5 }), /المتاح \(4 يوم\)/)
    const approved = approveLeaveRequest(ctx, id, { notes: 'تم' })
    assert.deepEqual([approved.status, approved.approval_notes], ['APPROVED', 'تم'])
    assert.match(approved.approved_at ?? '', /^2026-03-20 \d\d:\d\d:\d\d$/)
    assert.deepEqual(balance(), [14, 10, 0, 4])
    refused(() => rejectLeaveRequest(ctx, id, {}), /رفض طلب الإجازة \(LVR-0001\) .+\(APPROVED\)/)
    assert.equal(reverseLeaveRequest(ctx, id, {}).status, 'REVERSED')
    assert.deepEqual(balance(), [14, 0, 0, 14])
    refused(() => reverseLeaveRequest(ctx, id, {}), 'طلب الإجازة ملغى / معكوس مسبقاً.')
    assert.equal(reverseLeaveRequest(ctx, requestLeave().id, {}).status, 'CANCELLED')
    refused(() => approveLeaveRequest(ctxOf(CLERK), id, {}), /^غير مصرح/)
  })

  it('checks the remaining balance and ignores other pending requests', () => {
    const { id } = requestLeave({ days_count: 10 })
    grant('LVT-003', { manual_adjustment_days: -6 })
    refused(
      () => approveLeaveRequest(ctx, id, {}),
      /الرصيد المتبقي \(8 يوم\) أقل من المدة المطلوبة \(10 يوم\)/,
    )
    const unpaid = requestLeave({
      leave_type_id: leaveTypeId('LVT-004'),
      start_date: '2026-05-01',
      days_count: 40,
    })
    approveLeaveRequest(ctx, unpaid.id, {})
    assert.deepEqual(balance('LVT-004'), [30, 40, 0, -10])
  })

  it('marks the days in the attendance records, and its reversal keeps days that were worked', () => {
    const times = { check_in: '09:00', check_out: '17:00' }
    createAttendanceRecord(ctx, { employee_id: 'mona', attendance_date: '2026-01-01', ...times })
    const { id } = requestLeave({ start_date: '2025-12-30', end_date: '2026-01-02' })
    approveLeaveRequest(ctx, id, {})
    assert.deepEqual(
      register().map(({ status }) => status),
      ['ON_LEAVE', 'ON_LEAVE', 'PRESENT', 'ON_LEAVE'],
    )
    assert.deepEqual(
      [balance('LVT-003', '2025'), balance()],
      [
        [14, 4, 0, 10],
        [14, 0, 0, 14],
      ],
    )

    const worked = db.get<{ id: string }>(
      "SELECT id FROM attendance_records WHERE attendance_date = '2025-12-31'",
    )
    updateAttendanceRecord(ctx, worked?.id ?? '', { status: 'PRESENT', ...times, reason: 'حضر' })
    reverseLeaveRequest(ctx, id, {})
    assert.deepEqual(
      register().map(({ status }) => status),
      ['REVERSED', 'PRESENT', 'PRESENT', 'REVERSED'],
    )
    approveLeaveRequest(ctx, requestLeave().id, { sync_attendance: false })
    assert.equal(register().length, 4)
  })
})

it('leave approved for a past absence replaces the absence until the leave is reversed', () => {
  const mark = (status: string) =>
    createAttendanceRecord(ctx, { employee_id: 'mona', attendance_date: DAY, status })
  mark('ABSENT')
  const states = () => register().map(({ status }) => status)
  const { id } = approveLeaveRequest(ctx, requestLeave({ end_date: '2026-03-16' }).id, {})
  assert.deepEqual(states(), ['ON_LEAVE', 'ON_LEAVE'])
  reverseLeaveRequest(ctx, id, {})
  assert.deepEqual(states(), ['ABSENT', 'REVERSED'])
  // Half a day of leave does not replace a whole day of absence.
  approveLeaveRequest(ctx, requestLeave({ is_half_day: true }).id, {})
  assert.deepEqual(states(), ['ABSENT', 'REVERSED'])
})

describe('half a day of leave', () => {
  const halfDay = () => approveLeaveRequest(ctx, requestLeave({ is_half_day: true }).id, {})
  const measured = () =>
    db
      .all<{ status: string; late_minutes: number; early_leave_minutes: number }>(
        'SELECT status, late_minutes, early_leave_minutes FROM attendance_records WHERE is_active = 1',
      )
      .map(Object.values)
  const stamp = (time: string, action = 'CHECK_IN') =>
    recordCheckInOut(ctx, { employee_id: 'mona', attendance_date: DAY, time, action })

  it('expects the other half of the day to be worked', () => {
    for (const [from, to, status, late, early, whole] of [
      ['09:00', '13:00', 'PRESENT', 0, 0, ['PRESENT', 0, 240]],
      ['13:05', '17:00', 'PRESENT', 0, 0, ['LATE', 245, 0]],
      ['13:40', '16:00', 'LATE', 40, 60, ['LATE', 280, 60]],
    ] as const) {
      const { id } = halfDay()
      assert.deepEqual(register(), [{ attendance_date: DAY, status: 'ON_LEAVE' }])
      refused(() => stamp(to, 'CHECK_OUT'), /^لا يمكن تسجيل الانصراف لسجل غياب أو إجازة/)
      stamp(from)
      refused(() => stamp(from), /^تم تسجيل حضور الموظف مسبقاً/)
      const day = stamp(to, 'CHECK_OUT')
      assert.deepEqual([day.status, day.late_minutes, day.early_leave_minutes], [status, late, early])
      // After the reversal, the missed half counts as lateness or early leave. A new request excuses it
      // again.
      reverseLeaveRequest(ctx, id, {})
      assert.deepEqual(measured(), [whole])
      const again = halfDay()
      assert.deepEqual(measured(), [[status, late, early]])
      reverseLeaveRequest(ctx, again.id, {})
      db.run('DELETE FROM attendance_records')
    }
  })

  it('keeps minutes that were set by hand if it is approved later', () => {
    const { id } = stamp('13:05')
    updateAttendanceRecord(ctx, id, { late_minutes: 30, check_out: '16:00', reason: 'مأمورية' })
    assert.deepEqual(measured(), [['LATE', 30, 60]])
    reverseLeaveRequest(ctx, halfDay().id, {})
    assert.deepEqual(measured(), [['LATE', 30, 60]])
  })

  it('allows one attendance record for the day, while a whole day of leave allows none', () => {
    halfDay()
    const absent = { employee_id: 'mona', attendance_date: DAY, status: 'ABSENT' }
    assert.equal(createAttendanceRecord(ctx, absent).code, 'ATT-0001')
    refused(() => createAttendanceRecord(ctx, absent), /برقم \(ATT-0001\)/)
    approveLeaveRequest(ctx, requestLeave({ start_date: '2026-03-16' }).id, {})
    refused(() => createAttendanceRecord(ctx, { ...absent, attendance_date: '2026-03-16' }), /مسجل مسبقاً/)
  })
})

it('the leave statement shows balances, requests or both', () => {
  requestLeave({ days_count: 2 })
  approveLeaveRequest(ctx, requestLeave({ start_date: '2026-04-01', reason: 'Fever' }).id, {})
  const { summary } = getLeaveStatementPrintData(ctx, { employee_id: 'mona' })
  assert.deepEqual(summary, {
    totalOpening: 0,
    totalAccrued: 50,
    totalUsed: 1,
    totalPending: 2,
    totalRemaining: 49,
    totalRequests: 2,
    approvedRequestsCount: 1,
    pendingRequestsCount: 1,
  })
  const sizes = (section: string) => {
    const { balances, requests } = getLeaveStatementPrintData(ctx, { section })
    return [balances.length, requests.length]
  }
  assert.deepEqual(
    [sizes('requests'), sizes('BALANCES'), sizes('x')],
    [
      [0, 2],
      [8, 0],
      [8, 2],
    ],
  )
  const found = (query: Record<string, string>) =>
    getLeaveRequests(ctx, query).map(({ start_date }) => start_date)
  assert.deepEqual(found({ search: 'fever', status: 'ALL' }), ['2026-04-01'])
  assert.deepEqual(found({ date_from: DAY, date_to: DAY }), [DAY])
  assert.deepEqual(found({ status: 'REJECTED' }), [])
})
