/** Table of the company's fiscal years. A click on a row shows the periods of that year. */
import { actionButton, badge, type RowAction } from '../../frame/index.ts'
import { act, callOnClick, type Html, html } from '../../kit/index.ts'
import type { EffectiveFiscalYear } from '../../shell/session.ts'
import { yearStatus } from './display.ts'
import { formatFrequencyLabel, mayReopenPeriods } from './rules.ts'

export function yearTable(years: readonly EffectiveFiscalYear[], shownYearId: string): Html {
  const isAnyViewed = years.some((year) => year.is_viewing)
  return html`<table class="table">
    <thead><tr>
      <th>اسم السنة المالية</th><th>نظام الفترات</th><th>تاريخ البداية</th><th>تاريخ النهاية</th><th>حالة السنة</th>
      <th>السنة النشطة</th><th>الفترات المحاسبية</th><th class="table-actions">إجراءات التحكم</th>
    </tr></thead>
    <tbody>${years.map((year) => yearRow(year, year.id === shownYearId, isAnyViewed))}</tbody>
  </table>`
}

function yearRow(year: EffectiveFiscalYear, isShown: boolean, isAnyViewed: boolean): Html {
  const { id, name, period_frequency, start_date, end_date, periods_count, open_periods_count } = year
  return html`<tr class="${isShown && 'chosen'}" tabindex="0" data-clickable
    title="انقر لتحديد هذه السنة وعرض فتراتها أدناه" ${callOnClick('selectFiscalYearForPeriods', id)}>
    <td><span class="strong">${name}</span>${isShown && html`<small class="cell-note">(محددة حالياً)</small>`}</td>
    <td>${badge(formatFrequencyLabel(period_frequency))}</td>
    <td class="nowrap"><bdi>${start_date}</bdi></td>
    <td class="nowrap"><bdi>${end_date}</bdi></td>
    <td>${yearStatus(year)}</td>
    <td>${activityOf(year, isAnyViewed)}</td>
    <td class="nowrap">${periods_count ?? 0} فترة (${open_periods_count ?? 0} مفتوحة)</td>
    <td class="table-actions" title="" ${act('click', ignoreClick)}>${yearActions(year).map(actionButton)}</td>
  </tr>`
}

/** Handles clicks between the buttons, so that they do not select the year. */
const ignoreClick = () => {}

/** Whether the year is active or viewed, or else the button for that. */
function activityOf(
  { id, start_date, end_date, is_active, is_viewing, is_closed }: EffectiveFiscalYear,
  isAnyViewed: boolean,
): Html {
  const activate = (text: string) =>
    actionButton({ text, call: 'setActiveFiscalYear', args: [id, { start_date, end_date }] })
  if (is_active && !isAnyViewed) return badge('★ السنة النشطة الافتراضية', 'success')
  if (is_viewing) return html`${badge('قيد العرض حالياً', 'warning')} ${!is_closed && activate('تعيين كنشطة')}`
  if (!is_closed) return activate('تعيين كنشطة وعرضها')
  return actionButton({ text: 'عرض بيانات السنة', call: 'viewFiscalYear', args: [id] })
}

function yearActions({ id, name, is_closed, periods_count }: EffectiveFiscalYear): RowAction[] {
  const details: RowAction = {
    text: 'تفاصيل',
    tooltip: 'عرض بطاقة التفاصيل',
    icon: 'view',
    call: 'openFiscalYearDetailsModal',
    args: [id],
  }
  if (is_closed) {
    const reopen: RowAction = {
      text: 'إعادة فتح',
      tooltip: 'إعادة فتح السنة المالية',
      call: 'reopenFiscalYearModal',
      args: [id, name],
    }
    return mayReopenPeriods() ? [details, reopen] : [details]
  }
  const edit: RowAction = {
    text: 'تعديل',
    tooltip: 'تعديل اسم وتواريخ السنة المالية',
    icon: 'edit',
    call: 'openEditFiscalYearModal',
    args: [id],
  }
  const generate: RowAction = {
    text: 'توليد الفترات',
    tooltip: 'توليد الفترات المحاسبية',
    icon: 'bolt',
    call: 'generatePeriodsForYear',
    args: [id],
  }
  const close = { text: 'إغلاق السنة', tooltip: 'إغلاق السنة المالية' }
  return [
    details,
    edit,
    ...(periods_count ? [] : [generate]),
    { ...close, call: 'closeFiscalYearModal', args: [id, name] },
  ]
}
