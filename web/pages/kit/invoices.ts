import { groupDigits } from '../../../core/numbers.ts'
import { getDecimalPlaces } from '../../engines/index.ts'
import { act, type Html, html, icon } from '../../kit/index.ts'

const money = (amount: number) => groupDigits(amount, getDecimalPlaces())

type State = 'paid' | 'partial' | 'late' | 'open' | 'draft' | 'void'

const STATES: Record<State, { tone: string; label: string }> = {
  paid: { tone: 'success', label: 'مدفوعة' },
  partial: { tone: 'warning', label: 'مدفوعة جزئيًا' },
  late: { tone: 'danger', label: 'متأخرة' },
  open: { tone: 'info', label: 'مرحّلة' },
  draft: { tone: '', label: 'مسودة' },
  void: { tone: 'quiet', label: 'ملغاة' },
}

interface Invoice {
  number: string
  date: string
  customer: string
  net: number
  paid: number
  state: State
}

const INVOICES: Invoice[] = [
  ['INV-2026-00418', '2026-09-28', 'شركة الواحة للتوريدات الغذائية', 48_250, 55_487.5, 'paid'],
  [
    'INV-2026-00417',
    '2026-09-28',
    'مؤسسة عبدالرحمن بن صالح الغامدي للمقاولات العامة والصيانة',
    1_284_930.75,
    500_000,
    'partial',
  ],
  ['INV-2026-00416', '2026-09-27', 'مستشفى النور التخصصي', 96_400, 0, 'open'],
  ['INV-2026-00415', '2026-09-27', 'بقالة أبو فهد', 1_118.4, 1_286.16, 'paid'],
  [
    'INV-2026-00414',
    '2026-09-25',
    'الشركة المتحدة لصناعة الأثاث المكتبي والتجهيزات المدرسية',
    312_775.2,
    0,
    'late',
  ],
  ['INV-2026-00413', '2026-09-25', 'مدارس الرواد الأهلية', 74_000, 0, 'draft'],
  ['INV-2026-00412', '2026-09-24', 'مطاعم ومطابخ ليالي الشام', 8_905.65, 10_241.5, 'paid'],
  ['INV-2026-00411', '2026-09-23', 'هند محمد العتيبي', 640, 736, 'paid'],
  [
    'INV-2026-00410',
    '2026-09-22',
    'مجموعة الخليج للنقل والخدمات اللوجستية المحدودة',
    205_118,
    117_942.85,
    'partial',
  ],
  ['INV-2026-00409', '2026-09-21', 'فندق قصر البحر', 33_360, 0, 'void'],
  ['INV-2026-00408', '2026-09-20', 'صيدليات الشفاء - فرع حي الملقا', 19_847.3, 22_824.4, 'paid'],
  ['INV-2026-00407', '2026-09-18', 'جمعية البر الخيرية بالمنطقة الشرقية', 56_000, 0, 'late'],
].map(
  ([number, date, customer, net, paid, state]) => ({ number, date, customer, net, paid, state }) as Invoice,
)

const taxOf = ({ net }: Invoice) => Math.round(net * 15) / 100
const counts = ({ state }: Invoice) => state !== 'void' && state !== 'draft'
const dueOf = (invoice: Invoice) => (counts(invoice) ? invoice.net + taxOf(invoice) - invoice.paid : 0)
const sum = (rows: Invoice[], amount: (invoice: Invoice) => number) =>
  rows.reduce((total, invoice) => total + amount(invoice), 0)

/** A list screen like those of the application. */
export function invoiceScreen(): Html {
  const counted = INVOICES.filter(counts)
  const late = counted.filter(({ state }) => state === 'late')
  return html`
    <div class="screen">
      <div class="screen-header">
        <h3 class="screen-title">فواتير المبيعات</h3>
        <button class="btn">${icon('export')}تصدير</button>
        <button class="btn btn-primary">${icon('plus')}فاتورة جديدة</button>
      </div>
      <div class="figures">
        ${figure(
          'مبيعات سبتمبر قبل الضريبة',
          sum(counted, ({ net }) => net),
          `${counted.length} فواتير مرحّلة`,
        )}
        ${figure(
          'المحصَّل',
          sum(counted, ({ paid }) => paid),
          'آخر تحصيل 28 سبتمبر',
        )}
        ${figure('المستحق على العملاء', sum(counted, dueOf), 'يشمل الضريبة')}
        ${figure('متأخر السداد', sum(late, dueOf), 'فاتورتان تجاوزتا موعدهما', 'text-danger')}
      </div>
      <div class="card">
        <div class="tabs" role="tablist">
          ${['كل الفواتير', 'غير المسددة', 'المسودات', 'الملغاة'].map(
            (name, i) =>
              html`<button class="tab" role="tab" aria-selected="${i === 0 ? 'true' : 'false'}" ${act('click', chooseTab)}>${name}</button>`,
          )}
        </div>
        <div class="toolbar">
          <input class="input" type="search" placeholder="رقم الفاتورة أو اسم العميل" aria-label="بحث في الفواتير" />
          <select class="input" aria-label="الفرع"><option>كل الفروع</option><option>الرياض</option><option>الدمام</option></select>
          <button class="btn">${icon('calendar')}سبتمبر <bdi>2026</bdi></button>
          <button class="btn btn-quiet toolbar-gap">${icon('print')}طباعة</button>
          <button class="btn btn-quiet" aria-label="تحديث">${icon('refresh')}</button>
        </div>
        <div class="table-wrap">${invoiceTable(counted)}</div>
      </div>
    </div>`
}

function figure(label: string, amount: number, note: string, tone = ''): Html {
  return html`<div class="figure-card">
    <div class="figure-label">${label}</div>
    <div class="figure-value ${tone}">${money(amount)}</div>
    <div class="figure-note">${note}</div>
  </div>`
}

function invoiceTable(counted: Invoice[]): Html {
  return html`<table class="table">
    <thead>
      <tr>
        <th class="code">الرقم</th><th class="code">التاريخ</th><th>العميل</th><th class="num">قبل الضريبة</th>
        <th class="num">الضريبة</th><th class="num">الإجمالي</th><th class="num">المتبقي</th><th>الحالة</th><th><span class="unseen">الإجراءات</span></th>
      </tr>
    </thead>
    <tbody>${INVOICES.map(invoiceRow)}</tbody>
    <tfoot>
      <tr class="total">
        <td colspan="3">إجمالي الفواتير المرحّلة</td>
        ${[({ net }: Invoice) => net, taxOf, (row: Invoice) => row.net + taxOf(row), dueOf].map(
          (amount) => html`<td class="num">${money(sum(counted, amount))}</td>`,
        )}
        <td colspan="2"></td>
      </tr>
    </tfoot>
  </table>`
}

function invoiceRow(invoice: Invoice): Html {
  const { tone, label } = STATES[invoice.state]
  return html`<tr class="${invoice.state === 'void' && 'text-soft'}" data-clickable tabindex="0">
    <td class="code">${invoice.number}</td>
    <td class="code">${invoice.date}</td>
    <td>${invoice.customer}</td>
    <td class="num">${money(invoice.net)}</td>
    <td class="num">${money(taxOf(invoice))}</td>
    <td class="num">${money(invoice.net + taxOf(invoice))}</td>
    <td class="num">${money(dueOf(invoice))}</td>
    <td><span class="badge badge-${tone}">${label}</span></td>
    <td class="table-actions">
      <button class="btn btn-sm btn-quiet" aria-label="طباعة ${invoice.number}">${icon('print')}</button>
      <button class="btn btn-sm btn-quiet" aria-label="المزيد">${icon('more')}</button>
    </td>
  </tr>`
}

function chooseTab({ currentTarget }: { currentTarget: HTMLElement }): void {
  for (const tab of currentTarget.parentElement?.children ?? [])
    tab.setAttribute('aria-selected', String(tab === currentTarget))
}
