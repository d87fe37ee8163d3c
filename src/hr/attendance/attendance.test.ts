import assert from 'node:assert/strict'
import { beforeEach, describe, it, mock } from 'node:test'
import { COMPANY, ctxOf, startServer } from '../../../tests/harness.ts'
import { db } from '../../db/connections.ts'
import { insertRow } from '../../db/rows.ts'
import { Ctx } from '../../http/context.ts'
import type { RequestData } from '../../http/requestFields.ts'
import { createWorkShift, updateWorkShift } from '../shifts/maintenance.ts'
import { recordCheckInOut, reverseAttendanceRecord, updateAttendanceRecord } from './changes.ts'
import { createAttendanceRecord, importAttendanceExternalBatch } from './creation.ts'
import { getAttendancePrintData, getAttendanceRecords } from './records.ts'

const ctx = ctxOf()
const SUNDAY = '2025-01-05'
const MONDAY = '2025-01-06'
const refused = (work: () => unknown, message: string | RegExp) => assert.throws(work, { message })

beforeEach(() => {
  for (const table of ['attendance_records', 'employees', 'work_shifts', 'audit_logs'])
    db.run(`DELETE FROM ${table}`)
  for (const [id, name] of Object.entries({ mona: 'منى', omar: 'عمر' }))
    insertRow('employees', { id, company_id: COMPANY, code: id, name, status: 'ACTIVE' })
})

const attend = (data: RequestData = {}) =>
  createAttendanceRecord(ctx, { employee_id: 'mona', attendance_date: SUNDAY, check_in: '09:00', ...data })
const stamp = (data: RequestData) =>
  recordCheckInOut(ctx, { employee_id: 'mona', attendance_date: SUNDAY, ...data })
const loggedActions = ({ audit_history }: { audit_history: { action: string }[] }) =>
  audit_history.map(({ action }) => action)

describe('attendance records', () => {
  it('refuse a second record for the same day until the first is reversed', () => {
    const first = attend({ check_out: '17:00', source: 'IMPORT' })
    assert.deepEqual([first.code, first.worked_hours, first.source], ['ATT-0001', 8, 'MANUAL'])
    refused(attend, /للموظف \(منى\) في تاريخ \(2025-01-05\) برقم \(ATT-0001\)/)
    const reversed = reverseAttendanceRecord(ctx, first.id, {})
    assert.deepEqual(
      [reversed.status, reversed.is_active, loggedActions(reversed)],
      ['REVERSED', 0, ['REVERSE', 'CREATE']],
    )
    assert.equal(attend().code, 'ATT-0002')
    refused(() => reverseAttendanceRecord(ctx, first.id, {}), 'سجل الحضور ملغى / معكوس مسبقاً.')
    refused(() => updateAttendanceRecord(ctx, first.id, {}), 'لا يمكن تعديل سجل حضور ملغى / معكوس.')
  })

  it('get a code above all existing codes and above the number of records', () => {
    const record = { company_id: COMPANY, employee_id: 'omar', attendance_date: SUNDAY }
    for (const code of ['ATT-0002', 'OLD-1', 'OLD-2'])
      insertRow('attendance_records', { ...record, id: code, code })
    assert.equal(attend().code, 'ATT-0004')
    db.run("DELETE FROM attendance_records WHERE code LIKE 'OLD%'")
    assert.equal(attend({ attendance_date: MONDAY }).code, 'ATT-0005')
  })

  it('refuse invalid data', () => {
    const refusals: [RequestData, string | RegExp][] = [
      [{ employee_id: '' }, 'يرجى اختيار الموظف لتسجيل الحضور.'],
      [{ employee_id: 'x' }, 'الموظف المحدد غير موجود.'],
      [{ attendance_date: '2025-02-30' }, 'صيغة تاريخ الحضور غير صحيحة (YYYY-MM-DD).'],
      [{ shift_id: 'x' }, 'الوردية المحددة غير موجودة.'],
      [{ status: 'reversed' }, 'حالة الحضور (REVERSED) غير صالحة.'],
      [{ status: 'EXCUSED', check_in: '' }, /^يرجى إدخال وقت الحضور/],
      [{ is_manual_adjustment: true }, /^يرجى إدخال سبب التعديل/],
    ]
    for (const [data, message] of refusals) refused(() => attend(data), message)
    db.run("UPDATE employees SET status = 'TERMINATED'")
    refused(attend, /\(منى\) لأن حالته غير نشطة/)
    assert.equal(db.all('SELECT 1 FROM attendance_records').length, 0)
  })

  it('are accepted until the last working day of a former employee', () => {
    db.run("UPDATE employees SET status = 'TERMINATED', is_active = 0, termination_date = ?", SUNDAY)
    assert.equal(attend().status, 'PRESENT')
    refused(() => attend({ attendance_date: MONDAY }), /\(منى\) لأن حالته غير نشطة \/ منتهي الخدمة/)
  })

  it('use the chosen shift, then that of the employee, then the default shift', () => {
    const shift = (name: string, start_time: string, more: RequestData = {}) =>
      createWorkShift(ctx, { name, start_time, end_time: '18:00', ...more }).id
    const usual = shift('أ', '08:00', { is_default: true })
    const own = shift('ب', '07:00')
    const named = shift('ج', '06:00')
    const late = (data: RequestData) => {
      const { shift_id, late_minutes } = attend(data)
      db.run('DELETE FROM attendance_records')
      return [shift_id, late_minutes]
    }
    assert.deepEqual(late({}), [usual, 60])
    db.run('UPDATE employees SET shift_id = ?', own)
    assert.deepEqual(late({}), [own, 120])
    assert.deepEqual(late({ shift_id: named }), [named, 180])
  })

  it('accept manual minutes only with a reason', () => {
    const set = { late_minutes: 25.9, overtime_minutes: -3 }
    assert.equal(attend(set).late_minutes, 0)
    const why = { is_manual_adjustment: true, adjustment_reason: 'عطل الجهاز' }
    const { status, late_minutes, overtime_minutes } = attend({ ...set, ...why, employee_id: 'omar' })
    assert.deepEqual([status, late_minutes, overtime_minutes], ['LATE', 25, 0])
  })
})

describe('check-in and check-out', () => {
  it('open and close the record of the day', () => {
    refused(() => stamp({ action: 'CHECK_OUT', time: '17:00' }), /^لا يوجد سجل حضور مفتوح/)
    assert.equal(stamp({ time: '09:40' }).status, 'LATE')
    refused(() => stamp({ time: '10:00' }), /الساعة \(09:40\)/)
    assert.equal(stamp({ action: ' check_out ', time: '16:00' }).early_leave_minutes, 60)
    const closed = stamp({ action: 'CHECK_OUT', time: '17:00' })
    assert.deepEqual([closed.worked_minutes, closed.early_leave_minutes], [440, 0])
    assert.deepEqual(loggedActions(closed), ['CHECK_OUT', 'CHECK_OUT', 'CHECK_IN'])
    refused(() => stamp({ action: 'LUNCH' }), 'نوع حركة البصمة/الحضور (LUNCH) غير مدعوم.')
    attend({ attendance_date: MONDAY, status: 'ABSENT', check_in: '' })
    refused(
      () => stamp({ action: 'CHECK_OUT', attendance_date: MONDAY }),
      /^لا يمكن تسجيل الانصراف لسجل غياب/,
    )
  })

  it('are measured by the shift of the employee, even if a longer one covers the same hours', () => {
    createWorkShift(ctx, { name: 'صباحية', start_time: '07:00', end_time: '15:00', is_default: true })
    const { id } = createWorkShift(ctx, { name: 'نظافة', start_time: '08:00', end_time: '09:00' })
    db.run('UPDATE employees SET shift_id = ?', id)
    stamp({ time: '08:00' })
    const cleaned = stamp({ action: 'CHECK_OUT', time: '09:00' })
    const { shift_id, status, late_minutes, early_leave_minutes } = cleaned
    assert.deepEqual([shift_id, status, late_minutes, early_leave_minutes], [id, 'PRESENT', 0, 0])
  })

  it('explain how to enter the day of an employee who stood in for a colleague', () => {
    const shift = (name: string, start_time: string, end_time: string) =>
      createWorkShift(ctx, { name, start_time, end_time }).id
    const record = stamp({ time: '22:00' })
    const leave = () => stamp({ action: 'CHECK_OUT', attendance_date: MONDAY, time: '06:00', by_clock: true })
    refused(leave, /\(2025-01-05\) ما زال مفتوحاً، لكن ورديته لا تمتد إلى هذا الوقت/)
    db.run('UPDATE attendance_records SET shift_id = ?', shift('صباحية', '08:00', '16:00'))
    refused(
      leave,
      /ورديته \(صباحية\) لا تمتد إلى هذا الوقت\. إن عمل بوردية أخرى، فاعكس سجله وسجّل حضوره بها\.$/,
    )
    reverseAttendanceRecord(ctx, record.id, {})
    const times = { check_in: '22:00', check_out: '06:00' }
    const night = attend({ ...times, shift_id: shift('ليلية', '22:00', '06:00') })
    assert.deepEqual([night.late_minutes, night.worked_minutes], [0, 480])
  })

  it('close a 24-hour shift at the time of the check-in or later', () => {
    const { id } = createWorkShift(ctx, {
      name: 'نوبتجية',
      start_time: '09:00',
      end_time: '09:00',
      is_overnight: true,
    })
    db.run('UPDATE employees SET shift_id = ?', id)
    for (const [employee_id, time, worked] of [
      ['mona', '09:00', 1440],
      ['omar', '09:20', 1460],
    ] as const) {
      stamp({ employee_id, time: '09:00' })
      const leaving = { employee_id, action: 'CHECK_OUT', attendance_date: MONDAY, time, by_clock: true }
      const { attendance_date, worked_minutes, early_leave_minutes } = stamp(leaving)
      assert.deepEqual([attendance_date, worked_minutes, early_leave_minutes], [SUNDAY, worked, 0])
    }
    const monday = { attendance_date: MONDAY, by_clock: true }
    stamp({ ...monday, time: '09:30' })
    assert.equal(stamp({ ...monday, action: 'CHECK_OUT', time: '10:30' }).worked_minutes, 60)
  })

  it('belong to the night shift that started the day before', () => {
    const night = createWorkShift(ctx, { name: 'ليلية', start_time: '22:00', end_time: '06:00' })
    db.run('UPDATE employees SET shift_id = ?', night.id)
    const punch = (data: RequestData) => {
      const { attendance_date, late_minutes, worked_minutes } = stamp({ attendance_date: MONDAY, ...data })
      return [attendance_date, late_minutes, worked_minutes]
    }
    const leaving = { action: 'CHECK_OUT', time: '06:05' }
    stamp({ time: '22:10' })
    // A date in the request names the day of the record. The refusal mentions the open record of the night
    // before.
    refused(
      () => punch(leaving),
      /^لا يوجد سجل حضور مفتوح .+ \(2025-01-06\) .+ التي بدأت في \(2025-01-05\) ما زالت مفتوحة/,
    )
    assert.deepEqual(punch({ ...leaving, by_clock: true }), [SUNDAY, 0, 475])
    refused(() => punch({ ...leaving, by_clock: true }), /لتسجيل الانصراف عليه\.$/)

    const omar = { employee_id: 'omar', by_clock: true }
    assert.deepEqual(punch({ ...omar, time: '00:30' }), [SUNDAY, 150, 0])
    refused(() => punch({ ...omar, time: '00:40' }), /\(2025-01-05\) الساعة \(00:30\)/)
    assert.deepEqual(punch({ ...omar, ...leaving }), [SUNDAY, 150, 335])
    assert.deepEqual(punch({ ...omar, time: '21:55' }), [MONDAY, 0, 0])
  })

  it('close a night shift even if the next one has begun before a forgotten check-out is entered', () => {
    const { id } = createWorkShift(ctx, { name: 'ليلية', start_time: '22:00', end_time: '06:00' })
    db.run('UPDATE employees SET shift_id = ?', id)
    const punch = (action: string, attendance_date: string, time: string) =>
      stamp({ action, attendance_date, time, by_clock: true })
    for (const day of [SUNDAY, MONDAY]) punch('CHECK_IN', day, '22:00')
    const forgotten = punch('CHECK_OUT', MONDAY, '06:00')
    assert.deepEqual([forgotten.attendance_date, forgotten.worked_minutes], [SUNDAY, 480])
    assert.equal(punch('CHECK_OUT', '2025-01-07', '05:30').attendance_date, MONDAY)
  })

  it('take date and time from the time zone of the company', () => {
    // 00:30 of the next day in Cairo.
    mock.timers.enable({ apis: ['Date'], now: Date.parse('2025-01-05T22:30:00Z') })
    try {
      const { attendance_date, check_in } = recordCheckInOut(ctx, { employee_id: 'mona' })
      assert.deepEqual([attendance_date, check_in], [MONDAY, '00:30'])
    } finally {
      mock.timers.reset()
    }
  })
})

describe('correcting a record', () => {
  it('keeps excused lateness after a later check-out', () => {
    const { id } = stamp({ time: '10:00' })
    const excused = updateAttendanceRecord(ctx, id, { late_minutes: 0, reason: 'مهمة خارجية' })
    assert.deepEqual([excused.status, excused.is_manual_adjustment], ['PRESENT', 1])
    const closed = stamp({ action: 'CHECK_OUT', time: '17:00' })
    assert.deepEqual([closed.status, closed.late_minutes, closed.worked_minutes], ['PRESENT', 0, 420])
  })

  it('uses the hours stored with the record unless another shift is chosen', () => {
    const shift = (name: string, start_time: string, end_time: string) =>
      createWorkShift(ctx, { name, start_time, end_time, is_default: name === 'رمضان' }).id
    const ramadan = shift('رمضان', '10:00', '15:00')
    const other = shift('أخرى', '08:00', '16:00')
    const { id } = attend({ check_in: '10:00' })
    const open = attend({ employee_id: 'omar', check_in: '10:00' })
    updateWorkShift(ctx, ramadan, { start_time: '09:00', end_time: '17:00' })
    const figures = (data: RequestData) => {
      const day = updateAttendanceRecord(ctx, id, { reason: 'نسي الانصراف', ...data })
      return [day.status, day.late_minutes, day.early_leave_minutes, day.scheduled_start]
    }
    assert.deepEqual(figures({ check_out: '15:00' }), ['PRESENT', 0, 0, '10:00'])
    assert.deepEqual(figures({ shift_id: ramadan }), ['PRESENT', 0, 0, '10:00'])
    assert.deepEqual(figures({ shift_id: other }), ['LATE', 120, 60, '08:00'])
    const closed = stamp({ employee_id: 'omar', action: 'CHECK_OUT', time: '15:00' })
    assert.deepEqual([closed.id, closed.status, closed.early_leave_minutes], [open.id, 'PRESENT', 0])
  })

  it('updates the submitted fields, and clears the times of an absence', () => {
    const { id } = attend({ check_out: '17:00' })
    const change = (data: RequestData) => updateAttendanceRecord(ctx, id, { reason: 'تصحيح', ...data })
    assert.equal(change({ status: 'PRESENT' }).check_out, '17:00')
    const { code } = attend({ attendance_date: MONDAY })
    refused(() => change({ attendance_date: MONDAY }), new RegExp(`سجل حضور آخر \\(${code}\\)`))
    refused(() => change({ reason: '' }), /^يرجى إدخال سبب التعديل/)
    refused(() => change({ shift_id: 'x' }), 'الوردية المحددة غير موجودة.')
    refused(() => change({ attendance_date: '2025/01/07' }), /^صيغة تاريخ الحضور/)
    const { check_in, check_out, worked_minutes } = change({ status: 'absent' })
    assert.deepEqual([check_in, check_out, worked_minutes], [null, null, 0])
  })
})

describe('several records', () => {
  it('are imported together, with a report of the refused ones', () => {
    const entries = [
      { employee_code: ' mona ', check_in: '09:00', log_id: 77 },
      { employee_code: 'nobody' },
      { employee_id: 'mona', check_in: '09:00' },
      { employee_id: 'omar', status: 'absent' },
      5,
      null,
    ].map((entry) => (entry && typeof entry === 'object' ? { ...entry, attendance_date: SUNDAY } : entry))
    const { req, res } = ctx
    const request = new Ctx({ req, res, path: '/', body: entries })
    request.session = ctx.session
    const { imported, skipped, importedCount } = importAttendanceExternalBatch(request)
    assert.equal(importedCount, 2)
    assert.deepEqual(
      imported.map(({ status, device_reference }) => [status, device_reference]),
      [
        ['PRESENT', '77'],
        ['ABSENT', 'EXT-IMPORT'],
      ],
    )
    const errors = skipped.map(({ error }) => error)
    assert.match(errors[1] ?? '', /^يوجد سجل حضور/)
    assert.deepEqual(
      [errors[0], errors[2]],
      ['تعذر العثور على الموظف (nobody)', 'تعذر العثور على الموظف (-)'],
    )
    refused(() => importAttendanceExternalBatch(ctx), 'لا توجد سجلات حضور في دفعة الاستيراد.')
  })

  it('are not imported in part if the database fails', () => {
    db.exec(`CREATE TEMP TRIGGER full BEFORE INSERT ON attendance_records WHEN NEW.employee_id = 'omar'
      BEGIN SELECT RAISE(ABORT, 'The disk is full'); END`)
    const records = ['mona', 'omar'].map((employee_id) => ({
      employee_id,
      check_in: '09:00',
      attendance_date: SUNDAY,
    }))
    refused(() => importAttendanceExternalBatch(ctxOf(undefined, { records })), 'The disk is full')
    db.exec('DROP TRIGGER full')
    assert.deepEqual(getAttendanceRecords(ctx, {}), [])
  })

  it('accept additional fields from external systems', async () => {
    const server = await startServer()
    const mona = { employee_code: 'mona', check_in: '09:00', attendance_date: SUNDAY, worked_hours: '08:00' }
    const nobody = { ...mona, employee_code: 'nobody', overtime_minutes: 'لا شيء', shift_date: 'أمس' }
    const { data } = await server.api('POST', 'tenant/attendance/import', { records: [mona, nobody] })
    assert.partialDeepStrictEqual(data, { importedCount: 1, skipped: [{ item: nobody }] })
    const documents = { passport: { expiry_date: 'غير محدد' } }
    const hired = await server.api('POST', 'tenant/employees', { name: 'هدى', documents })
    assert.partialDeepStrictEqual(hired.data, { documents: JSON.stringify(documents) })
    await server.stop()
  })

  it('are filtered, sorted and summarised', async () => {
    attend({ check_in: '09:40', check_out: '17:40' })
    attend({ employee_id: 'omar', check_in: '', status: 'ABSENT', notes: 'Sick' })
    reverseAttendanceRecord(ctx, attend({ attendance_date: MONDAY }).id, {})
    const found = (query: Record<string, string>) =>
      getAttendanceRecords(ctx, query).map(({ employee_id }) => employee_id)
    assert.deepEqual(found({ status: 'ALL', include_reversed: 'yes' }), ['mona', 'omar'])
    assert.deepEqual(found({ include_reversed: '1' }), ['mona', 'mona', 'omar'])
    assert.deepEqual(found({ search: 'sick' }), ['omar'])
    assert.deepEqual(found({ employeeId: 'mona', dateFrom: SUNDAY, date_to: SUNDAY }), ['mona'])
    assert.deepEqual(found({ sort_field: 'worked_minutes', sort_order: 'asc' }), ['omar', 'mona'])
    const { summary } = await getAttendancePrintData(ctx, {})
    assert.deepEqual(summary, {
      totalRecords: 2,
      presentCount: 1,
      lateCount: 1,
      absentCount: 1,
      onLeaveCount: 0,
      totalWorkedMinutes: 480,
      totalWorkedHours: 8,
      totalLateMinutes: 40,
      totalEarlyLeaveMinutes: 0,
      totalOvertimeMinutes: 40,
      totalOvertimeHours: 0.67,
    })
  })
})
