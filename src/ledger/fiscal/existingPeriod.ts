import { db } from '../../db/connections.ts'
import { Refusal } from '../../http/refusal.ts'
import { type FiscalYear, fiscalYears } from './context.ts'
import { type AccountingPeriod, periodOn } from './periods.ts'
import { contains } from './ranges.ts'

/**
 * The existing fiscal year and period for a production movement. Throws a refusal, optionally with the given
 * text, if either is closed. Managers cannot approve production in a closed period.
 */
export function assertKnownPeriodOpen(
  companyId: string,
  day: string,
  refusal?: string,
): { fiscalYear?: FiscalYear; period?: AccountingPeriod } {
  const refused = (words: string) => new Refusal(refusal ?? words)
  const fiscalYear = fiscalYears(companyId).find((year) => contains(year, day))
  if (fiscalYear?.is_closed) {
    throw refused(
      `السنة المالية (${fiscalYear.name}) مغلقة بالكامل. لا يمكن إطلاق أمر إنتاج أو تسجيل حركات تصنيع في سنة مغلقة.`,
    )
  }
  const period = (fiscalYear && periodOn(fiscalYear.id, day)) ?? anyPeriodOn(companyId, day)
  if (period?.status === 'LOCKED') {
    throw refused(
      `الفترة المحاسبية (${period.name}) مقفلة نهائياً (LOCKED). يحظر تماماً تسجيل حركات تصنيع أو قيود في فترة مقفلة.`,
    )
  }
  if (period?.status === 'CLOSED') {
    throw refused(
      `الفترة المحاسبية (${period.name}) مغلقة (CLOSED). لا يمكن إطلاق أمر إنتاج أو تسجيل حركات تصنيع في فترة مغلقة.`,
    )
  }
  return { fiscalYear, period }
}

const anyPeriodOn = (companyId: string, day: string): AccountingPeriod | undefined =>
  db.get<AccountingPeriod>(
    'SELECT * FROM accounting_periods WHERE company_id = ? AND ? BETWEEN start_date AND end_date LIMIT 1',
    companyId,
    day,
  )
