import { textOf } from '../../../core/text.ts'
import type { ProtectedAct } from '../../access/approval.ts'
import { auditBy } from '../../audit/recorder.ts'
import { db } from '../../db/connections.ts'
import { updateRow } from '../../db/rows.ts'
import { insertWithNewId, isCodeTaken, nextCode } from '../../hr/codes.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import { type RequestData, readField, readTextField } from '../../http/requestFields.ts'
import { _logCompensationAudit } from '../auditLog.ts'
import { hrOperation } from '../operation.ts'
import {
  ensureDefaultSalaryComponents,
  MISSING_COMPONENT,
  readComponent,
  type SalaryComponent,
} from './components.ts'
import { changedSettings, newSettings } from './settings.ts'

/** Creates a component. Settings that are missing or unknown get the defaults of an allowance. */
export function createSalaryComponent(ctx: Ctx, data: RequestData): SalaryComponent {
  return hrOperation(ctx, { operation: 'createSalaryComponent' }, () => {
    const { companyId } = ctx
    ensureDefaultSalaryComponents(companyId)
    const name = readTextField(data, 'name', 'name_ar')
    if (!name) throw new Refusal('يرجى إدخال اسم مكون الراتب / البدل / الاستقطاع.')
    assertNameFree(companyId, name)
    const typed = textOf(data.code)
    if (typed) assertCodeFree(companyId, typed)
    const settings = newSettings(companyId, data)

    const code = typed || nextCode(companyId, 'salary_components')
    const id = insertWithNewId('salary_components', { company_id: companyId, code, name, ...settings })
    const kind = {
      code,
      name,
      componentType: settings.component_type,
      calculationMethod: settings.calculation_method,
      defaultValue: settings.default_value,
    }
    _logCompensationAudit(ctx, {
      entityType: 'SalaryComponent',
      entityId: id,
      action: 'CREATE',
      newValues: {
        ...kind,
        nature: settings.nature,
        frequency: settings.frequency,
        eligibilityScope: settings.eligibility_scope,
      },
      reason: 'إنشاء مكون راتب جديد',
    })
    auditBy(ctx, {
      action: 'CREATE_SALARY_COMPONENT',
      module: 'HR',
      entityType: 'SalaryComponent',
      entityId: id,
      newValues: kind,
    })
    return requireComponent(companyId, id)
  })
}

export function updateSalaryComponent(ctx: Ctx, id: string, data: RequestData): SalaryComponent {
  const approval = approvalOf('UPDATE_SALARY_COMPONENT', id)
  return hrOperation(ctx, { operation: 'updateSalaryComponent', approval }, () => {
    const { companyId } = ctx
    const stored = requireComponent(companyId, id)
    const nameSent = readField(data, 'name', 'name_ar')
    const name = nameSent === undefined ? stored.name : textOf(nameSent)
    if (!name) throw new Refusal('اسم مكون الراتب مطلوب.')
    if (name !== stored.name) assertNameFree(companyId, name)
    const code = textOf(data.code) || stored.code
    if (code !== stored.code) assertCodeFree(companyId, code)

    updateRow('salary_components', id, { code, name, ...changedSettings(companyId, stored, data) })
    const updated = requireComponent(companyId, id)
    _logCompensationAudit(ctx, {
      entityType: 'SalaryComponent',
      entityId: id,
      action: 'UPDATE',
      oldValues: audited(stored),
      newValues: audited(updated),
      reason: textOf(data.reason) || 'تحديث إعدادات مكون الراتب',
    })
    return updated
  })
}

export function deleteSalaryComponent(ctx: Ctx, id: string): { success: true; message: string } {
  const approval = approvalOf('DELETE_SALARY_COMPONENT', id)
  return hrOperation(ctx, { operation: 'deleteSalaryComponent', approval }, () => {
    const { code, name, is_system } = requireComponent(ctx.companyId, id)
    if (is_system)
      throw new Refusal(
        `لا يمكن حذف المكون الأساسي للنظام (${name}). يمكنك تعديل إعداداته أو تعطيله عند الحاجة.`,
      )
    const assigned = db.get<{ count: number }>(
      'SELECT COUNT(*) AS count FROM employee_salary_components WHERE company_id = ? AND component_id = ?',
      ctx.companyId,
      id,
    )
    if (assigned?.count)
      throw new Refusal(
        `لا يمكن حذف مكون الراتب (${name}) لوجود (${assigned.count}) تخصيص مرتبط بالموظفين. يرجى تعطيل المكون بدلاً من حذفه للحفاظ على السجل التاريخي.`,
      )
    db.run('DELETE FROM salary_components WHERE id = ?', id)
    _logCompensationAudit(ctx, {
      entityType: 'SalaryComponent',
      entityId: id,
      action: 'DELETE',
      oldValues: { code, name },
      reason: 'حذف مكون راتب غير مستخدم',
    })
    return { success: true, message: 'تم حذف مكون الراتب بنجاح.' }
  })
}

export function toggleSalaryComponentStatus(ctx: Ctx, id: string): SalaryComponent {
  const approval = approvalOf('TOGGLE_SALARY_COMPONENT', id)
  return hrOperation(ctx, { operation: 'toggleSalaryComponentStatus', approval }, () => {
    const { is_active } = requireComponent(ctx.companyId, id)
    updateRow('salary_components', id, { is_active: is_active ? 0 : 1 })
    return requireComponent(ctx.companyId, id)
  })
}

const approvalOf = (action: string, entityId: string): ProtectedAct => ({
  action,
  entityType: 'SalaryComponent',
  entityId,
})

function requireComponent(companyId: string, id: string): SalaryComponent {
  const component = readComponent(companyId, id)
  if (!component) throw new Refusal(MISSING_COMPONENT)
  return component
}

function assertNameFree(companyId: string, name: string): void {
  if (db.get('SELECT 1 FROM salary_components WHERE company_id = ? AND name = ?', companyId, name))
    throw new Refusal(`مكون الراتب (${name}) مسجل مسبقاً.`)
}

function assertCodeFree(companyId: string, code: string): void {
  if (isCodeTaken(companyId, 'salary_components', code))
    throw new Refusal(`كود مكون الراتب (${code}) مسجل مسبقاً.`)
}

const audited = ({ name, calculation_method, default_value, is_active }: SalaryComponent) => ({
  name,
  calculation_method,
  default_value,
  is_active,
})
