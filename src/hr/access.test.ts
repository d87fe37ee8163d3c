import assert from 'node:assert/strict'
import { test } from 'node:test'
import { type Actor, checkHrPermission, type HrOperation } from './access.ts'

const actor = (role: string, permissions?: string[]): Actor => ({
  user: { is_super_admin: 0 },
  roles: role ? [{ code: role }] : [],
  permissions,
})

const MISSING = (keys: string) => `غير مصرح: لا تملك الصلاحية المطلوبة لتنفيذ هذا الإجراء (${keys}).`
const READS_ONLY = /^غير مصرح: حسابك يملك صلاحية العرض فقط/

test('managers may do everything, others need one of the accepted permissions', () => {
  const passing: [Actor, HrOperation][] = [
    [{ ...actor('', []), user: { is_super_admin: 1 } }, 'approveLeaveRequest'],
    [actor('company_admin', []), 'approveLeaveRequest'],
    [actor('GENERAL_MANAGER', []), 'createWorkShift'],
    [actor('SALES', ['hr.attendance.edit']), 'updateWorkShift'],
    [actor('', ['hr.leave.approve']), 'approveLeaveRequest'],
    // Without explicit permissions, the role decides.
    [actor('SALES'), 'getAttendanceRecords'],
    [actor('PROJECT_MANAGER'), 'createLeaveRequest'],
    [actor('HR'), 'approveLeaveRequest'],
  ]
  for (const [who, operation] of passing) checkHrPermission(who, operation)

  const refused: [Actor, HrOperation, string | RegExp][] = [
    [
      actor('', []),
      'getWorkShifts',
      MISSING(
        'hr.shift.view أو hr.attendance.view أو hr.attendance.create أو hr.attendance.edit أو hr.employee.view',
      ),
    ],
    [actor('HR', ['hr.leave.view']), 'approveLeaveRequest', MISSING('hr.leave.approve')],
    [actor('SALES'), 'createLeaveRequest', READS_ONLY],
    [actor('PROJECT_MANAGER'), 'approveLeaveRequest', /^غير مصرح: يتطلب هذا الإجراء صلاحية اعتماد/],
  ]
  for (const [who, operation, message] of refused)
    assert.throws(() => checkHrPermission(who, operation), { message, status: 403 })
})
