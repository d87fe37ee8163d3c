import { wholeNumber } from '../../../core/numbers.ts'
import { flag, optionalText } from '../../../core/text.ts'
import { auditBy } from '../../audit/recorder.ts'
import { bookDecimals } from '../../company/localization.ts'
import { insertWithNewId, nextCode } from '../../hr/codes.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import { type RequestData, readField, readTextField } from '../../http/requestFields.ts'
import { ensureEmployeeAccount } from '../../ledger/chart/linked.ts'
import { assertOpenFor } from '../../ledger/fiscal/postingGate.ts'
import { _logCompensationAudit } from '../auditLog.ts'
import { readAmount, readDate } from '../fields.ts'
import { hrOperation } from '../operation.ts'
import { activePayee } from '../payee.ts'
import { type EmployeeAdvance, requireAdvance } from './advances.ts'
import { addInstallment } from './book.ts'
import { treasuryAccount } from './disbursement.ts'
import { buildAdvanceInstallmentSchedule, MAX_INSTALLMENTS } from './schedule.ts'

const TYPES = ['SALARY_ADVANCE', 'EMPLOYEE_LOAN', 'CUSTODY_ADVANCE']

/** Creates a request for an advance, with its schedule of instalments. */
export function createEmployeeAdvance(ctx: Ctx, data: RequestData): EmployeeAdvance {
  return hrOperation(ctx, { operation: 'createEmployeeAdvance' }, () => {
    const { companyId } = ctx
    const request_date = readDate(data, 'request_date') ?? ctx.clientLocalDate
    assertOpenFor(ctx, 'ADVANCE_REQUEST', request_date)
    const employee = requireBorrower(companyId, readTextField(data, 'employee_id'))
    const account = ensureEmployeeAccount(companyId, employee.id)
    const plan = planOf(companyId, data, request_date)
    const schedule = buildAdvanceInstallmentSchedule(plan)
    const { principalAmount, installmentsCount, repaymentStartDate } = plan
    const treasury = readTextField(data, 'treasury_account_id')

    const code = nextCode(companyId, 'employee_advances')
    const id = insertWithNewId('employee_advances', {
      company_id: companyId,
      code,
      employee_id: employee.id,
      employee_account_id: account?.id ?? employee.account_id,
      treasury_account_id: treasury ? treasuryAccount(companyId, treasury).id : null,
      advance_type: TYPES.find((type) => type === data.advance_type),
      request_date,
      repayment_start_date: repaymentStartDate,
      principal_amount: principalAmount,
      remaining_balance: principalAmount,
      installments_count: installmentsCount,
      installment_amount: schedule[0]?.scheduled_amount,
      auto_deduct_from_payroll: flag(readField(data, 'auto_deduct_from_payroll', 'auto_deduct_payroll')),
      reason: optionalText(data.reason),
      notes: optionalText(data.notes),
      created_by: ctx.user.id,
    })
    for (const installment of schedule)
      addInstallment({ company_id: companyId, advance_id: id, employee_id: employee.id }, installment)

    _logCompensationAudit(ctx, {
      entityType: 'EmployeeAdvance',
      entityId: id,
      action: 'CREATE',
      employeeId: employee.id,
      newValues: {
        code,
        principalAmount,
        installmentsCount,
        repaymentStartDate,
        employeeAccountCode: account?.code,
      },
      reason: readTextField(data, 'reason') || 'تسجيل طلب سلفة موظف وجدول الأقساط',
    })
    auditBy(ctx, {
      action: 'CREATE_EMPLOYEE_ADVANCE',
      module: 'HR',
      entityType: 'EmployeeAdvance',
      entityId: id,
      newValues: { code, employeeId: employee.id, principalAmount, installmentsCount },
    })
    return requireAdvance(companyId, id)
  })
}

function requireBorrower(companyId: string, id: string) {
  if (!id) throw new Refusal('يرجى اختيار الموظف لطلب السلفة.')
  return activePayee(companyId, id, {
    missing: 'الموظف المحدد غير موجود.',
    inactive: (name) => `لا يمكن تسجيل سلفة للموظف (${name}) لأن حالته غير نشطة / منتهي الخدمة.`,
  })
}

function planOf(companyId: string, data: RequestData, requestDate: string) {
  const decimals = bookDecimals(companyId)
  const principalAmount = readAmount(data, 'principal_amount', decimals) ?? 0
  if (principalAmount <= 0) throw new Refusal('مبلغ السلفة يجب أن يكون أكبر من الصفر.')
  const count = wholeNumber(readTextField(data, 'installments_count', 'installment_count')) ?? 1
  if (count > MAX_INSTALLMENTS) throw new Refusal('عدد أقساط السلفة لا يمكن أن يتجاوز 60 قسطاً شهرياً.')
  const repaymentStartDate =
    readTextField(data, 'repayment_start_date', 'first_installment_date') || requestDate
  if (repaymentStartDate < requestDate)
    throw new Refusal('تاريخ بداية سداد الأقساط لا يمكن أن يكون قبل تاريخ طلب السلفة.')
  return { principalAmount, installmentsCount: Math.max(1, count), repaymentStartDate, decimals }
}
