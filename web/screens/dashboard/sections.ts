/** Sections of the start screen. The server sends only what the user may see. */
import type { DashboardAlert } from '../../../src/dashboard/alerts.ts'
import type { Counts } from '../../../src/dashboard/counts.ts'
import type { DashboardWidget, ShownYear } from '../../../src/dashboard/dashboard.ts'
import type { QuickAction } from '../../../src/dashboard/quickActions.ts'
import { moneyText } from '../../engines/index.ts'
import { numberText } from '../../frame/index.ts'
import { act, bidi, callOnClick, type Html, hasMember, html, icon } from '../../kit/index.ts'
import { screenLink } from '../../shell/routes.ts'
import { session } from '../../shell/session.ts'
import { rangeOf } from '../fiscal/display.ts'
import { missingYearNotice } from '../fiscal/missingYear.ts'
import { otherYearNotice } from '../fiscal/otherYear.ts'
import { openCustomizeDashboardModal } from './customisation.ts'
import { iconForEmoji } from './emojiIcons.ts'

/** Invoices are invalid without tax number and address. Shown only to users who can enter them. */
export function profileReminder(): Html | false {
  const { tax_number, address } = session.currentCompany ?? {}
  const way = screenLink('#/settings/company', 'استكمال إعداد الشركة الآن →')
  return (
    way &&
    !(tax_number && address) &&
    html`<section class="card attention" data-type="warning">${icon('company')}
      <div><strong>يرجى استكمال إعداد بيانات الشركة.</strong>
        <p>أدخل الرقم الضريبي، السجل التجاري، والعنوان الرسمي لتضمينها تلقائياً بالفواتير والتقارير المالية.</p></div>
      ${way}</section>`
  )
}

export const otherYearWarning = (year: ShownYear | null): Html | false =>
  Boolean(year?.workingYear) &&
  html`<section class="card attention" data-type="warning">${icon('calendar')}
    <div><strong>الأرقام المعروضة هي أرقام ${year?.name}، وليست أرقام السنة التي تعمل بها المنشأة (${year?.workingYear}).</strong></div>
    ${screenLink('#/accounting/periods', 'السنوات المالية ←')}</section>`

export const alertStrip = (alerts: readonly DashboardAlert[]): Html | false =>
  alerts.length > 0 && html`<div class="attentions">${alerts.map(alertCard)}</div>`

function alertCard({ type, icon: emoji, titleAr, link }: DashboardAlert): Html {
  return html`<section class="card attention" data-type="${type}">${iconForEmoji(emoji, 'bell')}
    <strong>${bidi(titleAr)}</strong>
    ${link && screenLink(link, 'معاينة السجلات ←')}</section>`
}

export function welcomeBanner(quickActions: readonly QuickAction[]): Html {
  const { currentUser, currentCompany } = session
  return html`<section class="card welcome">
    <div class="welcome-text">
      <h2>مرحباً، ${currentUser?.name || 'مستخدم النظام'}</h2>
      <span class="badge badge-success">● وضع التشغيل المخصص <bdi>(ROLE-BASED WORKSPACE)</bdi></span>
      <p><bdi>${currentCompany?.name || 'مساحة العمل'}</bdi> • البيانات محفوظة مباشرة في قاعدة بيانات SQLite المحلية</p>
    </div>
    <div class="quick-actions">
      ${quickActions.filter(({ action }) => hasMember(action)).map(quickButton)}
      <button type="button" class="btn btn-sm btn-quiet" title="تخصيص المؤشرات" aria-label="تخصيص المؤشرات"
        ${act('click', openCustomizeDashboardModal)}>${icon('settings')}</button>
    </div>
  </section>`
}

const quickButton = ({ titleAr, action }: QuickAction): Html =>
  html`<button type="button" class="btn btn-sm" ${callOnClick(action)}>${titleAr}</button>`

export const widgetGrid = (widgets: readonly DashboardWidget[], year: ShownYear | null): Html =>
  widgets.length > 0
    ? html`<div class="card widgets" style="--count: ${widgets.length + (year ? 1 : 0)}">${year && yearCard(year)}${widgets.map(widgetCard)}</div>`
    : NO_WIDGETS

const yearCard = (year: ShownYear): Html =>
  html`<div class="widgets-year"><span>المؤشرات عن: <strong>${year.name}</strong> (${rangeOf(year)})</span></div>
    ${yearProblems(year).map(({ text, action }) => html`<div class="widgets-notice"><span class="text-warning">${icon('warning')}${text}</span>${action}</div>`)}`

/** Problems with the fiscal year, each with a button or link to its solution. */
const yearProblems = ({
  lacksOpening,
  missing,
  turnTo,
}: ShownYear): { text: string; action: Html | false }[] => [
  ...(missing ? [missingYearNotice(missing)] : []),
  ...(turnTo ? [otherYearNotice(turnTo)] : []),
  ...(lacksOpening
    ? [
        {
          text: 'لم يُسجَّل القيد الافتتاحي لهذه السنة بعد. أرصدة الحسابات تُدخل به، والبضاعة بسندات إضافة مخزنية.',
          action: screenLink('#/accounting/opening', 'القيود الافتتاحية ←'),
        },
      ]
    : []),
]

function widgetCard(widget: DashboardWidget): Html {
  const { titleAr, icon: emoji, category, data } = widget
  if ('error' in data) return brokenWidget(titleAr)
  return html`<article class="widget" data-category="${category}">
    <h3>${titleAr}</h3>
    <p class="widget-value">${widgetValue(widget)}</p><span class="widget-sign">${iconForEmoji(emoji, 'reports')}</span>
    <p class="widget-note ${data.isPositive && 'text-success'}">${bidi(data.subtitleAr)}</p>
  </article>`
}

/** Shows a dash, because an unknown figure is not zero. */
const brokenWidget = (title: string): Html =>
  html`<article class="widget" data-category="broken">
    <h3>${title}</h3>
    <p class="widget-value">-</p><span class="widget-sign">${icon('warning')}</span>
    <p class="widget-note text-danger">تعذر تحميل بيانات المؤشر</p>
  </article>`

function widgetValue({ type, unit, data: { value } }: DashboardWidget): Html {
  if (type === 'kpi_count') return html`<span class="num">${numberText(value)}</span> <small>${unit}</small>`
  const [currency, amount] = moneyText(Math.abs(value)).split('\u00a0')
  // The minus sign stands at the number, because it would be overlooked beside the small currency.
  const figure = `${value < 0 ? '\u2212' : ''}${amount}`
  return html`<span class="num ${value < 0 && 'text-danger'}" style="--signs: ${figure.length}"><small>${currency}</small> ${figure}</span>`
}

const NO_WIDGETS = html`<section class="card no-widgets">
  <strong>لا توجد مؤشرات مفعلة حالياً</strong>
  <p class="text-soft">قم باختيار المؤشرات التي ترغب بعرضها وفقاً لصلاحيات حسابك.</p>
  <button type="button" class="btn btn-primary" ${act('click', openCustomizeDashboardModal)}
    >${icon('settings')}تخصيص المؤشرات الآن</button>
</section>`

/** In display order. */
const COUNT_LABELS: Record<string, string> = {
  customers: 'العملاء المسجلون',
  suppliers: 'الموردون المعتمدون',
  products: 'المنتجات والأصناف',
  warehouses: 'المستودعات والمخازن',
  salesInvoices: 'فواتير المبيعات',
  purchaseInvoices: 'فواتير المشتريات',
  journalEntries: 'القيود المحاسبية',
  employees: 'سجل الموظفين',
}

export function countsCard(counts: Counts): Html {
  const rows = Object.entries(COUNT_LABELS).filter(([key]) => key in counts)
  return html`<header class="card-header"><h2 class="card-title">إحصاء سجلات قاعدة البيانات المصرح بها</h2>
      <span class="badge">صلاحيات محددة</span></header>
    <div class="card-body">
      ${
        rows.length > 0
          ? html`<dl class="counts">${rows.map(
              ([key, label]) =>
                html`<div><dt>${label}:</dt><dd class="num">${numberText(counts[key])}</dd></div>`,
            )}</dl>`
          : html`<p class="text-soft">لا توجد إحصاءات مصرحة لهذا الدور.</p>`
      }
    </div>
    <footer class="card-note">كل رقم مستمد مباشرة من جدول المعاملات المقابل في SQLite وفق صلاحيات حسابك.</footer>`
}
