/** Tab for managing fiscal years and their periods. */
import type { AccountingPeriod } from '../../../src/ledger/fiscal/periods.ts'
import type { FiscalManagementSummary } from '../../../src/ledger/fiscal/status.ts'
import { badge, callButton, REFRESH_TOOL, toolButton, wordBadge } from '../../frame/index.ts'
import {
  type Answer,
  callApi,
  callMember,
  callOnClick,
  failureCard,
  type Html,
  html,
  latest,
  notice,
  render,
  statusCard,
} from '../../kit/index.ts'
import { addMembers, erpModules } from '../../shell/modules.ts'
import { type EffectiveFiscalYear, session } from '../../shell/session.ts'
import { PERIOD_STATUS, periodTable, rangeOf } from './display.ts'
import { getSelectedPeriodId } from './model.ts'
import { activeYear, contains, formatFrequencyLabel, getLocalTodayDate } from './rules.ts'
import { loadPeriods, loadYears } from './validation.ts'
import { yearTable } from './yearTable.ts'

export async function renderFiscalManagementTab(
  view: HTMLElement,
  { fiscalYearId }: { fiscalYearId?: string } = {},
): Promise<void> {
  // Stored before the request, so that a reload in the meantime also shows the chosen year.
  if (fiscalYearId) erpModules._selectedFiscalYearId = fiscalYearId
  const isLatest = latest(view)
  const answer = await loadYears()
  if (!isLatest()) return
  if (!answer.ok) return render(view, failure(answer))
  const years = answer.data
  const year = shownYear(years, erpModules._selectedFiscalYearId)
  if (!year) return render(view, noYears())
  erpModules._selectedFiscalYearId = year.id

  const [periods, summary] = await Promise.all([
    loadPeriods(year.id),
    callApi<FiscalManagementSummary>('GET', `tenant/fiscal-years/summary?fiscal_year_id=${year.id}`),
  ])
  if (!isLatest()) return
  if (!periods.ok) return render(view, failure(periods))
  render(view, screen({ years, year, periods: periods.data, summary: summary.ok ? summary.data : null }))
}

/** Lists the periods of a year. The active year does not change. */
export async function selectFiscalYearForPeriods(fiscalYearId: string): Promise<void> {
  await callMember('switchAccTab', 'fiscal', { fiscalYearId })
}

const shownYear = (years: readonly EffectiveFiscalYear[], id: string | null | undefined) =>
  years.find((year) => year.id === id) ?? activeYear(years)

const failure = (answer: Answer<unknown> & { ok: false }): Html =>
  failureCard(answer, callOnClick('switchAccTab', 'fiscal'), 'خطأ في تحميل بيانات السنوات المالية')

const noYears = (): Html =>
  statusCard({
    state: 'empty',
    title: 'لا توجد سنوات مالية مهيأة بعد',
    text: 'قم بتهيئة السنة المالية الحالية وتوليد الفترات المحاسبية الشهرية (12 شهراً) لتمكين ترحيل القيود اليومية والافتتاحية وميزان المراجعة.',
    actions: callButton({ text: 'إضافة أول سنة مالية', call: 'openAddFiscalYearModal', isMain: true }),
  })

interface Calendar {
  years: readonly EffectiveFiscalYear[]
  /** The year whose periods are listed. */
  year: EffectiveFiscalYear
  periods: readonly AccountingPeriod[]
  /** If missing, the figures are computed from the lists. */
  summary: FiscalManagementSummary | null
}

function screen(calendar: Calendar): Html {
  return html`
    <header class="screen-header">
      <div class="fiscal-heading">
        <h2 class="screen-title">إدارة السنوات والفترات المالية (Fiscal Years & Periods)</h2>
        <p class="text-soft">تهيئة السنوات المالية، تقسيم الفترات (شهري، ربع سنوي، نصف سنوي، سنوي)، ضبط السنة النشطة، والتحكم في إغلاق وفتح الفترات</p>
      </div>
      ${toolButton(REFRESH_TOOL, callOnClick('switchAccTab', 'fiscal'))}
      ${callButton({ text: 'إضافة سنة مالية جديدة', call: 'openAddFiscalYearModal', isMain: true })}
    </header>
    ${figures(calendar)}
    <section class="card">
      <header class="card-header"><h3 class="card-title">قائمة السنوات المالية المسجلة (${calendar.years.length})</h3></header>
      <div class="table-wrap">${yearTable(calendar.years, calendar.year.id)}</div>
    </section>
    ${periodCard(calendar)}`
}

/** Summary with the active year, the number of periods, and today's period. */
function figures({ years, periods, summary }: Calendar): Html {
  const active = summary?.activeFiscalYear ?? activeYear(years)
  const today = summary?.todayDate ?? getLocalTodayDate()
  const isInside = summary?.isDateInsideActiveFy ?? (active && contains(active, today))
  const current = isInside ? summary?.currentPeriod : null
  const count = (status: AccountingPeriod['status']) =>
    periods.filter((period) => period.status === status).length
  const { totalPeriods, openPeriods, closedPeriods, lockedPeriods } = summary?.counts ?? {
    totalPeriods: periods.length,
    openPeriods: count('OPEN'),
    closedPeriods: count('CLOSED'),
    lockedPeriods: count('LOCKED'),
  }
  return html`<section class="figures" aria-label="ملخص حالة السنة المالية والفترات المحاسبية">
    <div class="figure-card">
      <p class="figure-label">السنة المالية النشطة</p>
      <p class="fiscal-fact">${active?.name ?? 'لا توجد سنة نشطة'} ${active?.is_active ? badge('نشطة', 'success') : ''}</p>
      <p class="figure-note">${active && rangeOf(active)}</p>
    </div>
    <div class="figure-card">
      <p class="figure-label">إحصائيات الفترات المحاسبية</p>
      <p class="fiscal-fact">${totalPeriods} <small class="text-soft">إجمالي</small></p>
      <p class="figure-note">${badge(`${openPeriods} مفتوحة`, 'success')} ${badge(`${closedPeriods} مغلقة`, 'danger')}
        ${lockedPeriods > 0 && badge(`${lockedPeriods} مقفلة`, 'quiet')}</p>
    </div>
    <div class="figure-card">
      <p class="figure-label">الفترة الموافقة لتاريخ الجهاز (<bdi>${today}</bdi>)</p>
      ${
        current
          ? html`<p class="fiscal-fact">${current.name} ${wordBadge({ ...PERIOD_STATUS, LOCKED: {} }, current.status)}</p>
            <p class="figure-note">${rangeOf(current)} (فترة رقم ${current.period_number})</p>`
          : html`<p class="fiscal-fact text-danger">تاريخ اليوم خارج نطاق السنة المالية</p>
            <p class="figure-note">لا توجد فترة محاسبية موافقة لتاريخ اليوم (<bdi>${today}</bdi>).</p>`
      }
    </div>
  </section>`
}

function periodCard({ years, year, periods }: Calendar): Html {
  const today = getLocalTodayDate()
  return html`<section class="card">
    <header class="card-header">
      <h3 class="card-title">الفترات المحاسبية للسنة: ${year.name} ${badge(formatFrequencyLabel(year.period_frequency))}
        <small class="text-soft">(${rangeOf(year)})</small></h3>
      ${
        !year.is_closed &&
        periods.length > 0 &&
        callButton({
          text: 'تعديل تقسيم الفترات',
          icon: 'calendar',
          call: 'openRegeneratePeriodsModal',
          args: [year.id],
        })
      }
    </header>
    ${
      !contains(year, today) &&
      notice(
        'warning',
        'info',
        html`<strong>ملاحظة:</strong> تاريخ اليوم بالجهاز (<bdi>${today}</bdi>) يقع خارج نطاق هذه السنة المالية
          (${rangeOf(year)}). لن يتم تمييز أي فترة كفترة حالية.`,
      )
    }
    ${
      periods.length > 0
        ? html`<div class="table-wrap">${periodTable({ year, periods, workingPeriodId: workingPeriodIn(year, years) })}</div>`
        : noPeriods(year)
    }
  </section>`
}

/**
 * The working period if the year accepts new work. Only the active year does, and only while no other one is
 * viewed.
 */
function workingPeriodIn(
  year: EffectiveFiscalYear,
  years: readonly EffectiveFiscalYear[],
): string | undefined {
  const takesWork = year.is_active && !year.is_closed && !years.some((one) => one.is_viewing)
  return takesWork ? getSelectedPeriodId() || (session.currentActivePeriod?.id ?? '') : undefined
}

const noPeriods = (year: EffectiveFiscalYear): Html =>
  statusCard({
    state: 'empty',
    title: 'لم يتم توليد فترات محاسبية لهذه السنة المالية بعد',
    text: 'يمكنك توليد الفترات المحاسبية بنقرة واحدة لتغطية كافة فترات السنة المالية المحددة.',
    actions: year.is_closed
      ? undefined
      : callButton({
          text: 'توليد الفترات المحاسبية الآن',
          icon: 'bolt',
          call: 'generatePeriodsForYear',
          args: [year.id],
          isMain: true,
        }),
  })

export const members = addMembers({ renderFiscalManagementTab, selectFiscalYearForPeriods })
