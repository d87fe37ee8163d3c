/** Dialog with a fiscal year and its periods. It can be opened from every screen. */
import type { AccountingPeriod } from '../../../src/ledger/fiscal/periods.ts'
import { badge } from '../../frame/index.ts'
import {
  type ActEvent,
  act,
  bidi,
  callMember,
  cancelButton,
  closeModal,
  type Html,
  hasMember,
  html,
  icon,
  latest,
  modalHeader,
  notice,
  openModal,
  selectOptions,
  showToast,
} from '../../kit/index.ts'
import { addMembers } from '../../shell/modules.ts'
import type { EffectiveFiscalYear } from '../../shell/session.ts'
import { openFiscalTab } from './changes.ts'
import { periodTable, rangeOf, yearStatus } from './display.ts'
import { activeYear, contains, formatFrequencyLabel, getLocalTodayDate } from './rules.ts'
import { loadPeriods, loadYears } from './validation.ts'

/** Shows the given year, or the active one if the company has no such year. */
export async function openFiscalYearDetailsModal(yearId?: string): Promise<void> {
  const isLatest = latest(openFiscalYearDetailsModal)
  const years = await loadYears()
  if (!isLatest()) return
  if (!years.ok) return reportFailure(years.message)
  const year = years.data.find(({ id }) => id === yearId) ?? activeYear(years.data)
  if (!year) return showToast('لا توجد بيانات سنة مالية لعرضها.', 'warning')

  const periods = await loadPeriods(year.id)
  if (!isLatest()) return
  if (!periods.ok) return reportFailure(periods.message)
  void openModal(dialog(year, years.data, periods.data), 'modal-lg')
}

const reportFailure = (message: string) => showToast(`خطأ في عرض تفاصيل السنة المالية: ${message}`, 'error')

function dialog(
  year: EffectiveFiscalYear,
  years: readonly EffectiveFiscalYear[],
  periods: readonly AccountingPeriod[],
): Html {
  return html`${modalHeader({
    title: 'تفاصيل السنة والفترات المحاسبية (Fiscal Year & Periods Details)',
    icon: 'calendar',
    note: 'استعراض الفترات المحاسبية، متابعة الفترة الحالية، وحالة الإغلاق والترحيل',
  })}
    <div class="modal-body">
      <dl class="facts fiscal-shown">
        <div><dt>السنة المالية المعروضة:</dt><dd>${years.length > 1 ? yearChoice(year, years) : year.name}</dd></div>
        <div><dt>نطاق التواريخ:</dt><dd>${rangeOf(year)}</dd></div>
        <div><dt>نظام الفترات:</dt><dd>${formatFrequencyLabel(year.period_frequency)}</dd></div>
        <div><dt>حالة السنة المالية:</dt><dd>${yearStatus(year)} ${year.is_active ? badge('★ نشطة', 'info') : ''}</dd></div>
      </dl>
      ${todayIn(year, periods)}
      <div class="fiscal-heading-row">
        <h3>جدول الفترات المحاسبية (${periods.length} فترة)</h3>
        ${
          periods.length === 0 &&
          !year.is_closed &&
          hasMember('generatePeriodsForYear') &&
          html`<button type="button" class="btn" ${act('click', generatePeriods, year.id)}
            >${icon('bolt')}توليد الفترات الآن</button>`
        }
      </div>
      ${periods.length > 0 && html`<div class="modal-table-scroll">${periodTable({ year, periods })}</div>`}
    </div>
    <footer class="modal-footer">
      ${cancelButton('إغلاق')}
      <button type="button" class="btn btn-primary" ${act('click', goToTab, year.id)}
        >الانتقال لتبويب إدارة السنوات المالية</button>
    </footer>`
}

function yearChoice(year: EffectiveFiscalYear, years: readonly EffectiveFiscalYear[]): Html {
  const choices = years.map(({ id, name, is_active }) => ({
    id,
    name: is_active ? `${name} ★ (النشطة)` : name,
  }))
  return html`<select class="input" aria-label="السنة المالية المعروضة" ${act('change', showChosen)}
    >${selectOptions(choices, { stored: year.id })}</select>`
}

async function generatePeriods(yearId: string): Promise<void> {
  await callMember('generatePeriodsForYear', yearId)
  await openFiscalYearDetailsModal(yearId)
}

const showChosen = ({ currentTarget }: ActEvent<'change'>) =>
  openFiscalYearDetailsModal((currentTarget as HTMLSelectElement).value)

function todayIn(year: EffectiveFiscalYear, periods: readonly AccountingPeriod[]): Html | undefined {
  const today = getLocalTodayDate()
  if (!contains(year, today)) {
    const text = `تاريخ اليوم بالجهاز (${today}) يقع خارج نطاق هذه السنة المالية (${year.start_date} إلى ${year.end_date}). لا توجد فترة نشطة مطابقة لتاريخ اليوم.`
    return notice('warning', 'warning', html`<strong>تنبيه:</strong> ${bidi(text)}`)
  }
  const current = periods.find((period) => contains(period, today))
  return (
    current &&
    notice(
      'info',
      'calendar',
      html`<strong>الفترة المحاسبية الحالية:</strong> ${current.name}
        (من ${rangeOf(current)} — تاريخ اليوم: <bdi>${today}</bdi>)`,
    )
  )
}

function goToTab(yearId: string): Promise<void> {
  closeModal(true)
  return openFiscalTab(yearId)
}

export const members = addMembers({ openFiscalYearDetailsModal })
