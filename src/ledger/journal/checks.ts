import { isRealDate } from '../../../core/dates.ts'
import { type EntryTotals, entryDecimals, entryTotals } from '../../../core/entries.ts'
import { isExact, numberOrZero, round } from '../../../core/numbers.ts'
import { getCompanyLocalizationConfig } from '../../company/localization.ts'
import { Refusal } from '../../http/refusal.ts'
import { getAccount } from '../chart/accounts.ts'
import { type JournalEntry, type NewLine, TOO_LARGE, unbalanced } from './writer.ts'

interface LineRules {
  /** For documents: they keep posting to an account that has become a group because users have added accounts below it. */
  allowsGroups?: boolean
}

/** Validates the lines of an entry. Returns them rounded, with their totals. */
export function validateLines(
  companyId: string,
  lines: readonly NewLine[],
  rules: LineRules = {},
): { lines: NewLine[]; totals: EntryTotals } {
  if (lines.length < 2) throw new Refusal('قيد اليومية يجب أن يتكون من طرفين على الأقل (مدين ودائن).')
  const { decimals } = getCompanyLocalizationConfig(companyId)
  const checked = lines.map((line) => validateLine(companyId, line, entryDecimals(decimals), rules))
  return { lines: checked, totals: entryTotals(checked, decimals) }
}

function validateLine(
  companyId: string,
  line: NewLine,
  decimals: number,
  { allowsGroups }: LineRules,
): NewLine {
  const account = getAccount(companyId, line.account_id)
  if (!account) throw new Refusal('أحد الحسابات المحددة في القيد غير مسجل بالنظام.')
  const named = `(${account.name_ar} - ${account.code})`
  if (account.is_active === 0)
    throw new Refusal(`الحساب المالي ${named} معطل حالياً ولا يمكن تسجيل قيود يومية جديدة عليه.`)
  if (!allowsGroups && (account.is_posting === 0 || account.is_parent === 1))
    throw new Refusal(
      `لا يمكن التسجيل المحاسبي المباشر على الحساب الرئيسي ${named}. يرجى اختيار حساب فرعي قابل للترحيل.`,
    )
  const debit = numberOrZero(line.debit)
  const credit = numberOrZero(line.credit)
  if (debit < 0 || credit < 0) throw new Refusal('لا يمكن إدخال مبالغ سالبة في أطراف القيد.')
  if (!isExact(Math.max(debit, credit), decimals)) throw new Refusal(TOO_LARGE)
  // Rounded, because fractions below the smallest unit would remain as an invisible difference.
  return { ...line, debit: round(debit, decimals), credit: round(credit, decimals) }
}

export function assertBalanced({ debit, credit, difference }: EntryTotals): void {
  if (difference !== 0) throw unbalanced(debit, credit)
}

/** The date if it is valid, undefined if it is missing. */
export function validateDate(date: string | undefined): string | undefined {
  if (!date || isRealDate(date)) return date || undefined
  throw new Refusal('تاريخ القيد غير صحيح.')
}

/** The opening stock of a new product is stored as an opening entry, but may be posted later in the year. */
export function postedAs({ reference_type, notes }: Pick<JournalEntry, 'reference_type' | 'notes'>): string {
  return notes === 'AUTOMATED_PRODUCT_OPENING' ? 'PRODUCT_OPENING' : reference_type
}
