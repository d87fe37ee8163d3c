import type { PermissionKey } from '../db/permissionCatalogue.ts'
import { Refusal } from '../http/refusal.ts'

interface Access {
  /** Any one of these rights suffices. */
  keys: readonly PermissionKey[]
  /** Whether an approver's role, or the right to approve leave, is required as well. */
  approver?: true
}

const READ_PAY: PermissionKey[] = ['hr.compensation.view', 'hr.advance.view', 'hr.payroll.view']
const READ_STAFF: PermissionKey[] = ['hr.employee.view', 'hr.payroll.view', 'hr.reports.view']

/** The rights that the services check with `checkHrPermission`, in addition to the guards of their routes. */
export const HR_KEYS = {
  getWorkShifts: {
    keys: [
      'hr.shift.view',
      'hr.attendance.view',
      'hr.attendance.create',
      'hr.attendance.edit',
      'hr.employee.view',
    ],
  },
  createWorkShift: { keys: ['hr.shift.create', 'hr.attendance.create', 'hr.attendance.edit'] },
  updateWorkShift: { keys: ['hr.shift.edit', 'hr.attendance.edit'] },
  deleteWorkShift: { keys: ['hr.shift.delete', 'hr.attendance.delete'] },

  getAttendanceRecords: { keys: ['hr.attendance.view'] },
  createAttendanceRecord: { keys: ['hr.attendance.create', 'hr.attendance.post'] },
  recordCheckInOut: { keys: ['hr.attendance.create', 'hr.attendance.edit', 'hr.attendance.post'] },
  updateAttendanceRecord: { keys: ['hr.attendance.edit', 'hr.attendance.post'] },
  reverseAttendanceRecord: { keys: ['hr.attendance.delete', 'hr.attendance.edit'] },
  getAttendancePrintData: { keys: ['hr.attendance.print', 'hr.attendance.view'] },

  getLeaveTypes: { keys: ['hr.leave.view', 'hr.employee.view'] },
  createLeaveType: { keys: ['hr.leave.create', 'hr.leave.edit'] },
  updateLeaveType: { keys: ['hr.leave.edit'] },
  deleteLeaveType: { keys: ['hr.leave.delete', 'hr.leave.edit'] },
  getEmployeeLeaveBalances: { keys: ['hr.leave.view'] },
  upsertEmployeeLeaveBalance: { keys: ['hr.leave.edit', 'hr.leave.create'] },
  runLeaveAccrual: { keys: ['hr.leave.edit', 'hr.leave.create'] },
  getLeaveRequests: { keys: ['hr.leave.view'] },
  createLeaveRequest: { keys: ['hr.leave.create', 'hr.leave.edit'] },
  approveLeaveRequest: { keys: ['hr.leave.approve'], approver: true },
  rejectLeaveRequest: { keys: ['hr.leave.approve'], approver: true },
  reverseLeaveRequest: { keys: ['hr.leave.delete', 'hr.leave.approve', 'hr.leave.edit'] },
  getLeaveStatementPrintData: { keys: ['hr.leave.print', 'hr.leave.view'] },

  getCompensationAuditLogs: { keys: READ_PAY },
  getEmployeeCompensationPreview: { keys: READ_PAY },
  getSalaryComponents: { keys: ['hr.compensation.view', 'hr.payroll.view', 'hr.employee.view'] },
  createSalaryComponent: { keys: ['hr.compensation.create', 'hr.compensation.edit', 'hr.payroll.create'] },
  updateSalaryComponent: { keys: ['hr.compensation.edit', 'hr.payroll.edit'] },
  deleteSalaryComponent: { keys: ['hr.compensation.delete', 'hr.compensation.edit'] },
  toggleSalaryComponentStatus: { keys: ['hr.compensation.edit'] },
  getEmployeeSalaryComponents: { keys: ['hr.compensation.view', 'hr.payroll.view', 'hr.employee.view'] },
  assignEmployeeSalaryComponent: {
    keys: ['hr.compensation.create', 'hr.compensation.edit', 'hr.payroll.create'],
  },
  overrideEmployeeSalaryComponent: { keys: ['hr.compensation.override', 'hr.compensation.edit'] },
  deactivateEmployeeSalaryComponent: { keys: ['hr.compensation.delete', 'hr.compensation.edit'] },
  getSalaryComponentsPrintData: {
    keys: ['hr.compensation.print', 'hr.compensation.view', 'hr.payroll.view'],
  },

  getEmployeeAdvances: { keys: ['hr.advance.view', 'hr.payroll.view', 'hr.employee.view'] },
  createEmployeeAdvance: { keys: ['hr.advance.create', 'hr.advance.edit', 'hr.payroll.create'] },
  approveEmployeeAdvance: { keys: ['hr.advance.approve'], approver: true },
  rejectEmployeeAdvance: { keys: ['hr.advance.approve'], approver: true },
  disburseEmployeeAdvance: { keys: ['hr.advance.edit', 'hr.advance.approve'] },
  recordAdvanceRepayment: { keys: ['hr.advance.edit', 'hr.advance.approve', 'hr.payroll.create'] },
  overrideAdvanceInstallment: { keys: ['hr.advance.override', 'hr.advance.edit'] },
  reverseEmployeeAdvance: { keys: ['hr.advance.delete', 'hr.advance.approve'] },
  reviewAdvanceInstallmentForPayroll: { keys: ['hr.advance.approve', 'hr.advance.edit', 'hr.payroll.edit'] },
  getAdvanceStatementPrintData: { keys: ['hr.advance.print', 'hr.advance.view', 'hr.payroll.view'] },

  getPayrollRuns: { keys: ['hr.payroll.view', 'hr.compensation.view', 'hr.employee.view'] },
  createPayrollRun: { keys: ['hr.payroll.create', 'hr.payroll.edit'] },
  adjustPayrollRecord: { keys: ['hr.payroll.edit', 'hr.compensation.override'] },
  approvePayrollRun: { keys: ['hr.payroll.approve'], approver: true },
  postPayrollRun: { keys: ['hr.payroll.post'] },
  settlePayrollRun: { keys: ['hr.payroll.settle', 'hr.payroll.post'] },
  reversePayrollRun: { keys: ['hr.payroll.reverse', 'hr.payroll.post'] },
  getPayrollRecords: { keys: ['hr.payroll.view'] },
  createPayrollRecord: { keys: ['hr.payroll.create'] },
  postPayrollRecord: { keys: ['hr.payroll.post'] },
  getEmployeePayslipData: { keys: ['hr.payroll.view', 'hr.payroll.print'] },
  getPayrollRunPrintData: { keys: ['hr.payroll.print', 'hr.payroll.view'] },
  reconcilePayrollAccountingIntegrity: {
    keys: ['hr.payroll.view', 'accounting.entries.view', 'hr.reports.view'],
  },

  getEmployeeRegisterReport: { keys: READ_STAFF },
  getEmployeeHistoryReport: { keys: READ_STAFF },
  getHeadcountReport: { keys: READ_STAFF },
  getEarningsAndDeductionsReport: { keys: ['hr.payroll.view', 'hr.reports.view'] },
  getSalaryExpenseByDepartmentReport: { keys: ['hr.payroll.view', 'hr.reports.view'] },
  getPayrollReconciliationReport: { keys: ['hr.payroll.view', 'accounting.entries.view', 'hr.reports.view'] },
  getEmployeeLedgerActivityReport: {
    keys: ['accounting.entries.view', 'hr.payroll.view', 'hr.reports.view'],
  },
  getManufacturingLaborReport: {
    keys: ['manufacturing.production.view', 'hr.payroll.view', 'hr.reports.view'],
  },
} satisfies Record<string, Access>

export type HrOperation = keyof typeof HR_KEYS

/** The user who acts. Server code may pass only roles; a request always includes permissions. */
export interface Actor {
  user: { is_super_admin?: unknown }
  roles: readonly { code: string }[]
  permissions?: readonly string[]
}

const LEADERS = ['COMPANY_ADMIN', 'GENERAL_MANAGER', 'SUPER_ADMIN']
const APPROVERS = ['HR', 'MANAGER']
const READERS = [
  'READ_ONLY',
  'VIEWER',
  'AUDITOR',
  'SALES',
  'PURCHASING',
  'WAREHOUSE',
  'PRODUCTION',
  'ACCOUNTANT',
  'EMPLOYEE',
]

/** Refuses an actor who may not perform the operation. */
export function checkHrPermission(actor: Actor, operation: HrOperation): void {
  const { keys, approver }: Access = HR_KEYS[operation]
  const hasRole = (codes: readonly string[]) =>
    actor.roles.some(({ code }) => codes.includes(code.toUpperCase()))
  if (actor.user.is_super_admin || hasRole(LEADERS)) return

  const { permissions } = actor
  if (permissions && !keys.some((key) => permissions.includes(key)))
    refuse(`لا تملك الصلاحية المطلوبة لتنفيذ هذا الإجراء (${keys.join(' أو ')}).`)
  if (!permissions && hasRole(READERS) && !keys.every((key) => /\.(view|print|export)$/.test(key)))
    refuse('حسابك يملك صلاحية العرض فقط ولا يملك صلاحية الإضافة أو التعديل أو الاعتماد في الموارد البشرية.')
  if (approver && !hasRole(APPROVERS) && !permissions?.includes('hr.leave.approve'))
    refuse('يتطلب هذا الإجراء صلاحية اعتماد من الموارد البشرية أو المدير المسؤول.')
}

function refuse(reason: string): never {
  throw new Refusal(`غير مصرح: ${reason}`, { status: 403 })
}
