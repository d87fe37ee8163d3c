import { currencyUnits } from '../../../core/currency.ts'
import { getCompanyLocalizationConfig } from '../../company/localization.ts'
import { db } from '../../db/connections.ts'
import { requireOwned } from '../../db/owned.ts'
import { identifier } from '../../db/sql.ts'
import { type Account, isRoot } from './accounts.ts'

export interface DeletionSafety {
  canDelete: boolean
  canDeactivate: boolean
  reasons: string[]
  account: Pick<
    Account,
    'id' | 'code' | 'name_ar' | 'name_en' | 'balance' | 'is_active' | 'is_system' | 'is_parent' | 'is_posting'
  >
}

/** A column that refers to accounts, and the reason against deletion. `{n}` stands for the number of rows. */
type AccountReference = readonly [table: string, column: string, reason: string]

const JOURNAL_LINES: AccountReference = [
  'journal_lines',
  'account_id',
  'لا يمكن حذف الحساب لوجود {n} حركة/قيد محاسبي مسجل عليه في دفتر اليومية العامة (طبقاً للمعايير المحاسبية لا يجوز حذف حسابات ذات حركة).',
]
const ACCOUNT_REFERENCES: readonly AccountReference[] = [
  ['customers', 'account_id', 'لا يمكن حذف الحساب لارتباطه كحساب مدين رئيسي لـ {n} من العملاء.'],
  ['customers', 'advance_account_id', 'لا يمكن حذف الحساب لارتباطه كحساب دفعات مقدمة لـ {n} من العملاء.'],
  ['suppliers', 'account_id', 'لا يمكن حذف الحساب لارتباطه كحساب دائن رئيسي لـ {n} من الموردين.'],
  ['erp_payments', 'account_id', 'لا يمكن حذف الحساب لوجود {n} سند قبض أو صرف مسجل عليه.'],
  ['warehouses', 'account_id', 'لا يمكن حذف الحساب لارتباطه كمستودع مخزون لـ {n} من المخازن.'],
  [
    'employees',
    'account_id',
    'لا يمكن حذف الحساب لارتباطه كحساب مالي لـ {n} من الموظفين في سجل الموارد البشرية.',
  ],
]

export function checkAccountDeletionSafety(companyId: string, id: string): DeletionSafety {
  const stored = requireOwned<Account>('accounts', companyId, id, 'الحساب المالي غير موجود.')
  const reasons = [
    isRoot(stored) &&
      'لا يمكن حذف أو تعطيل الحسابات الجذرية الرئيسية للنظام (1، 2، 3، 4) لأنها تمثل ركائز القوائم المالية الأساسية.',
    childrenReason(id),
    referenceReason(id, JOURNAL_LINES),
    Math.abs(stored.balance) > 0.001 &&
      `لا يمكن حذف الحساب لأن رصيده الحالي غير صفري (${stored.balance.toLocaleString('en-US')} ${currencyName(companyId)}). يجب تسوية وتصفية الرصيد قبل الحذف.`,
    ...ACCOUNT_REFERENCES.map((reference) => referenceReason(id, reference)),
  ].filter((reason) => reason !== false)

  const { code, name_ar, name_en, balance, is_active, is_system, is_parent, is_posting } = stored
  const account = { id, code, name_ar, name_en, balance, is_active, is_system, is_parent, is_posting }
  return { canDelete: reasons.length === 0, canDeactivate: !isRoot(stored), reasons, account }
}

function currencyName(companyId: string): string {
  const { currency } = getCompanyLocalizationConfig(companyId)
  return currency === 'EGP' ? 'جنيه' : currencyUnits(currency).majorSg
}

function childrenReason(id: string): string | false {
  const children = db.all<Account>('SELECT code, name_ar FROM accounts WHERE parent_id = ? ORDER BY code', id)
  const count = children.length
  const examples = children.slice(0, 3).map(({ code, name_ar }) => `${code} - ${name_ar}`)
  const more = count > 3 ? ` وغيرها (إجمالي ${count} حساب)` : ''
  return (
    count > 0 &&
    `لا يمكن حذف الحساب لوجود ${count} حساب(ات) فرعية تابعة له في شجرة الحسابات (${examples.join('، ')}${more}). يرجى نقل أو حذف الحسابات التابعة أولاً.`
  )
}

function referenceReason(id: string, [table, column, reason]: AccountReference): string | false {
  const sql = `SELECT COUNT(*) AS count FROM ${identifier(table)} WHERE ${identifier(column)} = ?`
  const count = db.get<{ count: number }>(sql, id)?.count ?? 0
  return count > 0 && reason.replace('{n}', String(count))
}
