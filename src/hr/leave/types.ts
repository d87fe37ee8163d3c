import { round } from '../../../core/numbers.ts'
import { textOf } from '../../../core/text.ts'
import { db } from '../../db/connections.ts'
import { and, containing, type SqlClause } from '../../db/sql.ts'
import type { Ctx } from '../../http/context.ts'
import { checkHrPermission } from '../access.ts'
import { insertWithNewId } from '../codes.ts'
import { withStatus } from '../shifts/shifts.ts'

/**
 * A leave type and its rules. Its days accrue monthly, are granted at the start of the year, or not at all.
 */
export interface LeaveType {
  id: string
  company_id: string
  code: string
  name: string
  name_en: string | null
  is_paid: number
  annual_entitlement_days: number
  accrual_method: AccrualMethod
  accrual_rate_per_month: number
  allow_negative_balance: number
  /** This field and the next two are only stored. No days are carried into the next year. */
  max_carry_forward_days: number
  requires_approval: number
  requires_attachment: number
  is_active: number
  description: string | null
  created_at: string
  updated_at: string
  requests_count: number
}

export const ACCRUAL_METHODS = ['ANNUAL_UPFRONT', 'MONTHLY_ACCRUAL', 'NONE'] as const
export type AccrualMethod = (typeof ACCRUAL_METHODS)[number]

/** Created for every company on first use. */
const DEFAULT_TYPES = [
  {
    code: 'LVT-001',
    name: 'إجازة سنوية اعتيادية',
    name_en: 'Annual Leave',
    annual_entitlement_days: 21,
    accrual_method: 'MONTHLY_ACCRUAL',
    accrual_rate_per_month: 1.75,
    max_carry_forward_days: 5,
    description: 'الإجازة السنوية الاعتيادية مدفوعة الأجر (21 يوماً سنوياً بمعدل استحقاق 1.75 يوم شهرياً)',
  },
  {
    code: 'LVT-002',
    name: 'إجازة عارضة / طارئة',
    name_en: 'Casual / Emergency Leave',
    annual_entitlement_days: 6,
    accrual_rate_per_month: 0.5,
    description: 'إجازة لظروف طارئة مدفوعة الأجر بحد أقصى 6 أيام سنوياً',
  },
  {
    code: 'LVT-003',
    name: 'إجازة مرضية',
    name_en: 'Sick Leave',
    annual_entitlement_days: 14,
    accrual_rate_per_month: 1.17,
    requires_attachment: 1,
    description: 'إجازة مرضية بموجب تقرير طبي معتمد',
  },
  {
    code: 'LVT-004',
    name: 'إجازة بدون أجر',
    name_en: 'Unpaid Leave',
    is_paid: 0,
    annual_entitlement_days: 30,
    accrual_rate_per_month: 0,
    allow_negative_balance: 1,
    description: 'إجازة خاصة بدون راتب خاضعة لموافقة الإدارة',
  },
]

export function ensureDefaultLeaveTypes(companyId: string): void {
  if (db.get('SELECT 1 FROM leave_types WHERE company_id = ?', companyId)) return
  db.transaction(() => {
    for (const type of DEFAULT_TYPES) insertWithNewId('leave_types', { company_id: companyId, ...type })
  })
}

export function getLeaveTypes(ctx: Ctx, { search, status }: Ctx['query']): LeaveType[] {
  checkHrPermission(ctx, 'getLeaveTypes')
  ensureDefaultLeaveTypes(ctx.companyId)
  const columns = ['type.name', 'type.name_en', 'type.code', 'type.description']
  return readTypes(ctx.companyId, and(withStatus('type', status), containing(columns, textOf(search))))
}

export const getLeaveType = (companyId: string, id: string): LeaveType | undefined =>
  readTypes(companyId, { sql: 'type.id = ?', params: [id] })[0]

function readTypes(companyId: string, condition: SqlClause): LeaveType[] {
  const { sql, params } = and({ sql: 'type.company_id = ?', params: [companyId] }, condition)
  return db.all<LeaveType>(
    `SELECT type.*, (SELECT COUNT(*) FROM leave_requests
       WHERE company_id = type.company_id AND leave_type_id = type.id) AS requests_count
     FROM leave_types type WHERE ${sql} ORDER BY type.code`,
    ...params,
  )
}

/** The rules that determine how many days are granted. */
export type Entitlement = Pick<
  LeaveType,
  'is_paid' | 'annual_entitlement_days' | 'accrual_method' | 'accrual_rate_per_month'
>

/**
 * Whether all days are granted at the start of the year. Unpaid leave is granted at once, because it is not
 * earned.
 */
export const isUpfront = ({ accrual_method, is_paid, annual_entitlement_days }: Entitlement): boolean =>
  accrual_method === 'ANNUAL_UPFRONT' ||
  (accrual_method !== 'MONTHLY_ACCRUAL' && !is_paid && annual_entitlement_days > 0)

/** The days granted after a number of months. With 0 months, those granted at the start of the year. */
export function accruedDays(type: Entitlement, months: number): number {
  const wholeYear = round(type.annual_entitlement_days)
  if (isUpfront(type)) return wholeYear
  if (type.accrual_method !== 'MONTHLY_ACCRUAL') return 0
  const { accrual_rate_per_month: rate, annual_entitlement_days } = type
  const exactRate = annual_entitlement_days / 12
  // The stored rate is rounded: for 28 days it is 2.33, and twelve months would give only 27.96 days.
  const hasOwnRate = rate > 0 && rate !== round(exactRate)
  return Math.min(wholeYear, round((hasOwnRate ? rate : exactRate) * months))
}
