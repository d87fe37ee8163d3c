/** The reference page, which shows every element of the page kit with realistic content. */
import {
  act,
  type Html,
  html,
  type IconName,
  icon,
  loadingCard,
  render,
  showToast,
  statusCard,
  type ToastType,
} from '../kit/index.ts'
import { addCustomer, showBudget, showEntry, voidInvoice } from './kit/dialogs.ts'
import { invoiceScreen } from './kit/invoices.ts'
import { accountPicker, productPicker } from './kit/pickers.ts'
import { invoiceSheet } from './kit/sheet.ts'

const COLOURS = [
  'surface-page surface surface-sunken surface-hover line line-strong',
  'text text-soft text-faint accent accent-strong accent-soft',
  'success success-soft warning warning-soft danger danger-soft',
  'series-blue series-green series-amber series-purple series-red series-grey',
].flatMap((names) => names.split(' '))

const ICONS = [
  'search filter refresh plus edit delete view print export import check close down next back menu more',
  'document calendar user bell settings sign-out info warning lock unplugged empty',
  'dashboard apps accounting sales purchasing inventory manufacturing people reports balance',
  'company branches shield database history undo',
  'minimize maximize copy folder computer bolt mail phone place key pause play',
].flatMap((names) => names.split(' ') as IconName[])

const TOASTS: [ToastType, string, string][] = [
  ['success', 'نجاح', 'رُحّلت الفاتورة INV-2026-00418 إلى الأستاذ العام.'],
  ['info', 'معلومة', 'جارٍ فتح المستند للطباعة...'],
  ['warning', 'تحذير', 'يوجد فارق 7 دقائق بين ساعة جهازك وساعة الخادم.'],
  ['error', 'خطأ', 'تعذر الاتصال بالخادم. لم تُحفظ التعديلات الأخيرة، أعد المحاولة بعد التحقق من الشبكة.'],
]

const announce = (message: string, type: ToastType) => showToast(message, type)

const sections: Record<string, Html> = {
  invoices: invoiceScreen(),
  swatches: html`${COLOURS.map(
    (name) => html`<div class="swatch"><i style="background: var(--${name})"></i><bdi>--${name}</bdi></div>`,
  )}`,
  'icon-list': html`${ICONS.map((name) => html`<figure>${icon(name)}<bdi class="text-soft">${name}</bdi></figure>`)}`,
  'icon-buttons': html`
    <button class="btn">${icon('print')}طباعة</button>
    <button class="btn" aria-label="تحديث">${icon('refresh')}</button>`,
  'state-cards': html`${[
    loadingCard('جارٍ تحميل قيود سبتمبر...'),
    statusCard({
      state: 'empty',
      title: 'لا توجد قيود في سبتمبر',
      text: 'تظهر هنا القيود اليدوية والقيود التي تنشئها الفواتير والسندات.',
      actions: html`<button class="btn btn-primary">${icon('plus')}قيد جديد</button>`,
    }),
    statusCard({
      state: 'refused',
      title: 'لا تملك صلاحية عرض الرواتب',
      text: 'يمنح مدير النظام هذه الصلاحية من شاشة الأدوار.',
    }),
    statusCard({
      state: 'failed',
      title: 'تعذر تحميل البيانات',
      text: 'تحقق من تشغيل الخادم ومن اتصال الشبكة.',
      detail: 'HTTP 502',
      actions: html`<button class="btn">${icon('refresh')}إعادة المحاولة</button>`,
    }),
  ].map((card) => html`<div class="card">${card}</div>`)}`,
  'dialog-buttons': html`
    <button class="btn" ${act('click', voidInvoice)}>سؤال <bdi>modal-sm</bdi></button>
    <button class="btn" ${act('click', addCustomer)}>نموذج <bdi>modal-md</bdi></button>
    <button class="btn" ${act('click', showEntry)}>مستند <bdi>modal-lg</bdi></button>
    <button class="btn" ${act('click', showBudget)}>جدول عريض <bdi>modal-xl</bdi></button>`,
  'toast-buttons': html`${TOASTS.map(
    ([type, label, message]) =>
      html`<button class="btn" ${act('click', announce, message, type)}>${label}</button>`,
  )}`,
}

for (const [id, content] of Object.entries(sections)) render(byId(id), content)

byId('account').append(accountPicker('account-picker').element)
byId('product').append(productPicker('product-picker').element)
;(byId('sheet') as HTMLIFrameElement).srcdoc = invoiceSheet()

function byId(id: string): HTMLElement {
  return document.getElementById(id) as HTMLElement
}
