/** Head of the accounting workspace: the current year and period, and buttons for new records. */
import type { AccountingPeriod } from '../../../src/ledger/fiscal/periods.ts'
import { getLocalToday } from '../../engines/index.ts'
import { badge, type CallButton, callButton, workspaceHead } from '../../frame/index.ts'
import { callOnClick, type Html, hasMember, html, icon, render } from '../../kit/index.ts'
import { rangeOf } from '../fiscal/display.ts'
import { formatFrequencyLabel, isUsable } from '../fiscal/rules.ts'
import type { WorkingYear } from './workingYear.ts'

export const HEAD = html`<div class="workspace-top" id="accounting-head"></div>`

export const headElement = () => document.getElementById('accounting-head')

let shownHead = ''

/** Redraws the head only if it has changed, so that a button does not disappear while it is being clicked. */
export function drawHead(working: WorkingYear): void {
  const place = headElement()
  const content = head(working)
  if (!place || (place.hasChildNodes() && `${content}` === shownHead)) return
  shownHead = `${content}`
  render(place, content)
}

const head = (working: WorkingYear): Html => html`
  ${working.isClosed && closedBanner(working)}
  ${workspaceHead(
    'المالية والمحاسبة العامة (General Accounting)',
    yearAndPeriod(working),
    html`${working.isClosed ? badge('قيود السنة مغلقة (عرض فقط)', 'warning') : ENTRY_BUTTONS.map(callButton)}
      ${YEAR_BUTTONS.map(callButton)}`,
  )}`

/** The year and period, with the button for changing them. */
function yearAndPeriod({ year, period, isManual, isClosed }: WorkingYear): Html {
  return html`<p class="workspace-place ${isClosed && 'closed'}">
    <span class="strong">${year.name}${isClosed && ' (مغلقة - للعرض فقط)'}</span>
    ${badge(formatFrequencyLabel(year.period_frequency))}
    ${
      !isClosed &&
      year.end_date < getLocalToday() &&
      badge('سنة ماضية: مبيعات اليوم ومردوداته وقيوده متوقفة حتى تعيين السنة الحالية نشطة', 'warning')
    }
    <span aria-hidden="true">|</span>
    ${isClosed ? html`${icon('lock')}<span>سنة مغلقة (${rangeOf(year)})</span>` : period && periodStatus(period, isManual)}
  </p>`
}

const periodStatus = (period: AccountingPeriod, isManual: boolean): Html => html`
  <span>الفترة المحاسبية: <b>${period.name}</b></span>
  ${isUsable(period) ? badge('مفتوحة ✓', 'success') : badge('مغلقة', 'danger')}
  ${isManual && badge('يدوي')}
  ${
    hasMember('promptFiscalPeriodSelection') &&
    html`<button type="button" class="btn btn-sm btn-quiet" title="تغيير السنة المالية أو الفترة المحاسبية النشطة"
      ${callOnClick('promptFiscalPeriodSelection')}>${icon('calendar')}تغيير / تعديل</button>`
  }`

function closedBanner({ year, activeYear }: WorkingYear): Html {
  return html`<section class="card workspace-banner" role="status">
    <div>
      <strong>وضع استعراض بيانات سنة مالية مغلقة: ${year.name}</strong>
      <p>كافة البيانات المعروضة في النظام الآن تخص هذه السنة فقط (${rangeOf(year)}) وهي محمية ضد الإضافة أو التعديل. وأثناء ذلك لا يستطيع أي مستخدم تسجيل فواتير أو قيود.</p>
    </div>
    ${
      activeYear &&
      activeYear.id !== year.id &&
      hasMember('clearViewingFiscalYear') &&
      html`<button type="button" class="btn" ${callOnClick('clearViewingFiscalYear')}>العودة إلى السنة النشطة (${activeYear.name})</button>`
    }
  </section>`
}

const ENTRY_BUTTONS: readonly CallButton[] = [
  {
    text: 'دمج الدليل الموحد',
    icon: 'merge',
    call: 'openMergeAccountsModal',
    tooltip: 'دمج وتحديث شجرة الحسابات بالدليل القياسي الموحد',
  },
  { text: 'قيد يومية', call: 'openAddJournalEntryModal', isMain: true },
  { text: 'قيد افتتاحي', call: 'openAddOpeningJournalEntryModal' },
  { text: 'قيد تسوية', call: 'openAddAdjustmentJournalEntryModal' },
]

const YEAR_BUTTONS: readonly CallButton[] = [
  { text: 'سنة مالية', call: 'openAddFiscalYearModal', tooltip: 'إضافة سنة مالية جديدة' },
  { text: 'حساب جديد', call: 'openAddAccountModal' },
]
