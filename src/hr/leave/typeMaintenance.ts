import { positiveOrZero, round } from '../../../core/numbers.ts'
import { flag, optionalText, textOf } from '../../../core/text.ts'
import { requireApproval } from '../../access/approval.ts'
import { auditChange } from '../../audit/changes.ts'
import { auditBy } from '../../audit/recorder.ts'
import { db } from '../../db/connections.ts'
import { updateRow } from '../../db/rows.ts'
import type { Row } from '../../db/sql.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import type { RequestData } from '../../http/requestFields.ts'
import { checkHrPermission } from '../access.ts'
import { insertWithNewId, isCodeTaken, nextCode } from '../codes.ts'
import { companyYear } from '../requests.ts'
import { changeEntitlement } from './balances.ts'
import {
  ACCRUAL_METHODS,
  accruedDays,
  ensureDefaultLeaveTypes,
  getLeaveType,
  type LeaveType,
} from './types.ts'

const MISSING = 'نوع الإجازة غير موجود.'

/** Codes of leave types that cannot be deleted. */
const PROTECTED = ['LVT-001', 'ANNUAL']

export function createLeaveType(ctx: Ctx, data: RequestData): LeaveType {
  checkHrPermission(ctx, 'createLeaveType')
  const { companyId } = ctx
  return db.transaction(() => {
    ensureDefaultLeaveTypes(companyId)
    const name = textOf(data.name)
    if (!name) throw new Refusal('يرجى إدخال اسم نوع الإجازة.')
    assertNameFree(companyId, name)
    const typed = textOf(data.code)
    if (typed && isCodeTaken(companyId, 'leave_types', typed))
      throw new Refusal(`كود نوع الإجازة (${typed}) مسجل مسبقاً.`)

    const code = typed || nextCode(companyId, 'leave_types')
    const id = insertWithNewId('leave_types', { company_id: companyId, code, name, ...policyOf(data) })
    const type = getLeaveType(companyId, id) as LeaveType
    recordAudit(ctx, 'CREATE_LEAVE_TYPE', id, {
      newValues: {
        code,
        name,
        annualEntitlementDays: type.annual_entitlement_days,
        accrualMethod: type.accrual_method,
        allowNegativeBalance: type.allow_negative_balance,
      },
    })
    return type
  })
}

/** Changes a leave type. This year's balances that still have the former entitlement get the new one. */
export function updateLeaveType(ctx: Ctx, id: string, data: RequestData): LeaveType {
  const stored = approvedType(ctx, 'updateLeaveType', 'UPDATE_LEAVE_TYPE', id)
  const { companyId } = ctx
  const name = data.name === undefined ? stored.name : textOf(data.name)
  if (!name) throw new Refusal('اسم نوع الإجازة مطلوب ولا يمكن تركه فارغاً.')
  if (name !== stored.name) assertNameFree(companyId, name)
  const code = data.code === undefined ? stored.code : textOf(data.code)
  if (!code) throw new Refusal('كود نوع الإجازة مطلوب ولا يمكن تركه فارغاً.')
  if (code !== stored.code && isCodeTaken(companyId, 'leave_types', code))
    throw new Refusal(`كود نوع الإجازة (${code}) مسجل لنوع إجازة آخر.`)

  const change = { action: 'UPDATE_LEAVE_TYPE', module: 'HR', entityType: 'LeaveType', entityId: id }
  return auditChange(ctx, change, () => {
    updateRow('leave_types', id, { code, name, ...policyOf(data, stored) })
    const type = getLeaveType(companyId, id) as LeaveType
    changeEntitlement(stored, type, companyYear(ctx))
    return type
  })
}

export function deleteLeaveType(ctx: Ctx, id: string) {
  const { code, name, requests_count, ...type } = approvedType(
    ctx,
    'deleteLeaveType',
    'DELETE_LEAVE_TYPE',
    id,
  )
  if (PROTECTED.includes(code))
    throw new Refusal(
      `لا يمكن حذف نوع الإجازة الأساسي للنظام (${name} - ${code}). يمكنك تعديل سياساته أو إيقاف استخدامه.`,
    )
  if (requests_count > 0)
    throw new Refusal(
      `لا يمكن حذف نوع الإجازة (${name}) لوجود (${requests_count}) طلب إجازة مرتبط به. يرجى تعطيل نوع الإجازة للحفاظ على السجل التاريخي.`,
    )
  // Balances that hold only the days granted automatically do not prevent the deletion.
  const balance = db.get(
    `SELECT 1 FROM employee_leave_balances WHERE leave_type_id = ? AND (opening_balance <> 0 OR used_days <> 0
       OR carried_forward_days <> 0 OR manual_adjustment_days <> 0 OR accrued_days NOT IN (0, ?))`,
    id,
    accruedDays(type, 0),
  )
  if (balance)
    throw new Refusal(
      `لا يمكن حذف نوع الإجازة (${name}) لوجود أرصدة إجازات للموظفين مرتبطة به. يرجى تعطيله بدلاً من الحذف.`,
    )
  db.transaction(() => {
    recordAudit(ctx, 'DELETE_LEAVE_TYPE', id, { oldValues: { code, name } })
    db.run('DELETE FROM employee_leave_balances WHERE leave_type_id = ?', id)
    db.run('DELETE FROM leave_types WHERE id = ?', id)
  })
  return { success: true, message: `تم حذف نوع الإجازة (${name}) بنجاح.` }
}

function approvedType(
  ctx: Ctx,
  operation: 'updateLeaveType' | 'deleteLeaveType',
  action: string,
  id: string,
): LeaveType {
  checkHrPermission(ctx, operation)
  requireApproval(ctx, { action, entityType: 'LeaveType', entityId: id })
  const type = getLeaveType(ctx.companyId, id)
  if (!type) throw new Refusal(MISSING)
  return type
}

function assertNameFree(companyId: string, name: string): void {
  if (db.get('SELECT 1 FROM leave_types WHERE company_id = ? AND name = ?', companyId, name))
    throw new Refusal(`نوع الإجازة (${name}) مسجل مسبقاً.`)
}

/**
 * Fields missing from the form stay as stored, or get the default of their column. A missing monthly rate is
 * computed from the annual days if these are new.
 */
function policyOf(data: RequestData, stored?: LeaveType): Row {
  const days = (value: unknown) => (value === undefined || value === null ? undefined : positiveOrZero(value))
  const annual_entitlement_days = days(data.annual_entitlement_days) ?? stored?.annual_entitlement_days ?? 21
  const keepsDays = annual_entitlement_days === stored?.annual_entitlement_days
  const computedRate = keepsDays ? undefined : round(annual_entitlement_days / 12)
  return {
    name_en: optionalText(data.name_en),
    description: optionalText(data.description),
    is_paid: flag(data.is_paid),
    annual_entitlement_days,
    accrual_method: ACCRUAL_METHODS.find((method) => method === data.accrual_method),
    accrual_rate_per_month:
      data.accrual_rate_per_month === undefined ? computedRate : positiveOrZero(data.accrual_rate_per_month),
    max_carry_forward_days: days(data.max_carry_forward_days),
    allow_negative_balance: flag(data.allow_negative_balance),
    requires_approval: flag(data.requires_approval),
    requires_attachment: flag(data.requires_attachment),
    is_active: flag(data.is_active),
  }
}

function recordAudit(ctx: Ctx, action: string, entityId: string, values: object): void {
  auditBy(ctx, { action, module: 'HR', entityType: 'LeaveType', entityId, ...values })
}
