import assert from 'node:assert/strict'
import { beforeEach, describe, it } from 'node:test'
import { COMPANY, ctxOf } from '../../../tests/harness.ts'
import { db } from '../../db/connections.ts'
import { insertRow } from '../../db/rows.ts'
import type { RequestData } from '../../http/requestFields.ts'
import { createWorkShift, deleteWorkShift, toggleWorkShiftStatus, updateWorkShift } from './maintenance.ts'
import { ensureDefaultWorkShift, getWorkShifts } from './shifts.ts'

const ctx = ctxOf()
let count = 0
const create = (data: RequestData = {}) => createWorkShift(ctx, { name: `وردية ${++count}`, ...data })
const refused = (work: () => unknown, message: string | RegExp) => assert.throws(work, { message })

beforeEach(() => {
  for (const table of ['attendance_records', 'employees', 'work_shifts']) db.run(`DELETE FROM ${table}`)
})

it('the next code is never below the number of shifts', () => {
  assert.equal(create().code, 'SHF-001')
  create({ code: 'A' })
  create({ code: 'shf-012' })
  assert.equal(create().code, 'SHF-013')
  db.run('DELETE FROM work_shifts')
  for (const code of 'ABC') create({ code })
  assert.equal(create().code, 'SHF-004')
  refused(() => create({ code: 'A' }), 'كود الوردية (A) مسجل مسبقاً.')
})

describe('shift times', () => {
  it('determine the hours, including those of shifts over midnight', () => {
    const times: [start: string, end: string, more: RequestData, overnight: number, hours: number][] = [
      ['', '', {}, 0, 8],
      ['22:00', '06:00', {}, 1, 8],
      ['08:00', ' 17:00 ', {}, 0, 9],
      ['08:00', '17:00', { is_overnight: true }, 1, 9],
      ['09:00', '09:00', { is_overnight: true }, 1, 24],
      ['08:00', '17:00', { standard_hours: '7.5' }, 0, 7.5],
      ['08:00', '17:00', { standard_hours: -1 }, 0, 9],
    ]
    for (const [start_time, end_time, more, overnight, hours] of times) {
      const { is_overnight, standard_hours } = create({ start_time, end_time, ...more })
      assert.deepEqual([is_overnight, standard_hours], [overnight, hours], `${start_time} ${end_time}`)
    }
    refused(() => create({ start_time: '9:00' }), /^صيغة وقت بداية الوردية \(9:00\)/)
    refused(() => create({ end_time: '24:00' }), /^صيغة وقت نهاية الوردية/)
    refused(() => create({ start_time: '09:00', end_time: '09:00' }), /أو تفعيل خيار الوردية الليلية/)
  })

  it('recompute hours and overnight flag only if a time changes', () => {
    const { id } = create({ start_time: '22:00', end_time: '06:00', standard_hours: 7.5 })
    const after = (data: RequestData) => {
      const { is_overnight, standard_hours } = updateWorkShift(ctx, id, data)
      return [is_overnight, standard_hours]
    }
    assert.deepEqual(after({ name: 'ليلية' }), [1, 7.5])
    refused(() => after({ is_overnight: false }), 'وقت نهاية الوردية يجب أن يكون بعد وقت بداية الوردية.')
    assert.deepEqual(after({ start_time: '08:00', end_time: '17:00' }), [0, 9])
  })
})

it('the weekend defaults to all days that are not working days', () => {
  const shift = create({
    working_days: ['sun', ' mon ', 'xyz'],
    grace_in_minutes: '12.7',
    break_minutes: 'x',
  })
  assert.deepEqual(shift.working_days_list, ['SUN', 'MON'])
  assert.deepEqual(shift.weekend_days_list, ['TUE', 'WED', 'THU', 'FRI', 'SAT'])
  assert.deepEqual([shift.grace_in_minutes, shift.grace_out_minutes, shift.break_minutes], [12, 15, 0])
  const daysAfter = (data: RequestData) => updateWorkShift(ctx, shift.id, data).weekend_days_list
  assert.deepEqual(daysAfter({ working_days: '["SUN","MON","TUE","WED"]' }), ['THU', 'FRI', 'SAT'])
  assert.deepEqual(daysAfter({ weekend_days: [] }), [])
  refused(() => create({ working_days: ['xyz'] }), 'يجب تحديد يوم عمل واحد على الأقل للوردية.')
  assert.deepEqual(create().weekend_days_list, ['FRI', 'SAT'])
})

it('a company has at most one default shift, active or inactive', () => {
  assert.equal(ensureDefaultWorkShift(COMPANY), undefined)
  const first = create({ is_default: true })
  const second = create({ is_default: true })
  assert.equal(ensureDefaultWorkShift(COMPANY)?.id, second.id)
  updateWorkShift(ctx, first.id, { is_default: true })
  assert.deepEqual(
    getWorkShifts(ctx, {}).map(({ id, is_default }) => [id, is_default]),
    [
      [first.id, 1],
      [second.id, 0],
    ],
  )
  const { is_active, is_default } = toggleWorkShiftStatus(ctx, first.id)
  assert.deepEqual([is_active, is_default], [0, 1])
  // An explicit state, unlike a toggle, does not undo a change that another user has just made.
  assert.equal(toggleWorkShiftStatus(ctx, first.id, { is_active: 0 }).is_active, 0)
  assert.deepEqual(getWorkShifts(ctx, { status: 'ACTIVE' }).length, 1)
})

it('refuses to delete a shift that employees or attendance records use', () => {
  const { id, name } = create()
  insertRow('employees', { id: 'emp', company_id: COMPANY, name: 'x', status: 'TERMINATED', shift_id: id })
  refused(() => deleteWorkShift(ctx, id), new RegExp(`\\(${name}\\) لوجود \\(1\\) موظف`))
  db.run('UPDATE employees SET shift_id = NULL')
  const record = { id: 'att', company_id: COMPANY, code: 'x', employee_id: 'emp', shift_id: id }
  insertRow('attendance_records', { ...record, attendance_date: '2026-03-01', is_active: 0 })
  refused(() => deleteWorkShift(ctx, id), /\(1\) سجل حضور تاريخي/)
  // Another shift for the employee would not help while attendance records refer to this one.
  db.run('UPDATE employees SET shift_id = ?', id)
  refused(() => deleteWorkShift(ctx, id), /\(1\) سجل حضور تاريخي/)
  db.run('UPDATE employees SET shift_id = NULL')
  db.run('DELETE FROM attendance_records')
  deleteWorkShift(ctx, id)
  refused(() => deleteWorkShift(ctx, id), 'الوردية غير موجودة.')
})
