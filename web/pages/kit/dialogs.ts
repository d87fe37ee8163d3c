import { MONTH_NAMES } from '../../../core/months.ts'
import { numberText } from '../../frame/index.ts'
import {
  accepted,
  approvalField,
  cancelButton,
  html,
  icon,
  inputField,
  modalHeader,
  openForm,
  openModal,
  pickerField,
  reasonDialog,
  refused,
  selectField,
  selectOptions,
} from '../../kit/index.ts'
import { accountPicker } from './pickers.ts'

/** As long as a server in the local network takes. */
const answerTime = () => new Promise((resolve) => setTimeout(resolve, 900))

/** modal-sm: one question. */
export async function voidInvoice(): Promise<void> {
  await reasonDialog({
    title: 'إلغاء الفاتورة INV-2026-00417',
    text: 'يُنشأ قيد عكسي بتاريخ اليوم، وتعود الأصناف إلى مخزن الرياض الرئيسي.',
    label: 'سبب الإلغاء',
    more: approvalField({ label: 'كلمة مرور المدير', isAsked: true }),
    submit: { label: 'إلغاء الفاتورة', busy: 'جاري الإلغاء...', danger: true },
    async onSubmit() {
      await answerTime()
      return refused('كلمة المرور غير صحيحة. لم تُلغَ الفاتورة.')
    },
  })
}

const TERMS = [
  { id: 0, name: 'نقدًا عند الاستلام' },
  { id: 30, name: 'خلال 30 يومًا من تاريخ الفاتورة' },
]

/** modal-md: a form. */
export async function addCustomer(): Promise<void> {
  await openForm({
    title: 'عميل جديد',
    body: html`<div class="form-grid">
      ${inputField({ id: 'name', label: 'اسم العميل', required: true, wide: true })}
      ${inputField({ id: 'tax', label: 'الرقم الضريبي', hint: '15 رقمًا', type: 'code', more: html`pattern="\\d{15}"` })}
      ${inputField({ id: 'phone', label: 'الهاتف', type: 'phone' })}
      ${inputField({ id: 'limit', label: 'حد الائتمان', type: 'amount', value: '0.00' })}
      ${inputField({ id: 'since', label: 'تاريخ فتح الحساب', type: 'date', value: '2026-09-28' })}
      ${selectField({ id: 'terms', label: 'شروط السداد', wide: true, options: selectOptions(TERMS, { stored: 30 }) })}
      ${pickerField({ id: 'receivable', label: 'حساب المدينين', wide: true })}
      <label class="check field-wide"><input type="checkbox" name="exempt">معفى من ضريبة القيمة المضافة</label>
    </div>`,
    pickers: [accountPicker('receivable')],
    submit: { label: 'حفظ العميل', busy: 'جاري الحفظ...' },
    async onSubmit() {
      await answerTime()
      return accepted(null)
    },
    done: 'أُضيف العميل.',
  })
}

const ENTRY = [
  ['1130', 'ذمم العملاء التجاريين', 'مؤسسة عبدالرحمن بن صالح الغامدي', '1,477,670.36', ''],
  ['4110', 'مبيعات البضائع', 'فرع الرياض', '', '1,284,930.75'],
  ['2310', 'ضريبة القيمة المضافة المستحقة', 'نسبة 15%', '', '192,739.61'],
]

/** modal-lg: a document to read. */
export function showEntry(): void {
  openModal(
    html`
      ${modalHeader('قيد اليومية JE-2026-01932')}
      <div class="modal-body">
        <p class="text-soft">قيد آلي من الفاتورة <span class="code">INV-2026-00417</span> بتاريخ <span class="code">2026-09-28</span>، رحّله سعد الحربي.</p>
        <div class="table-wrap"><table class="table">
          <thead><tr><th class="code">الحساب</th><th>اسم الحساب</th><th>البيان</th><th class="num">مدين</th><th class="num">دائن</th></tr></thead>
          <tbody>${ENTRY.map(
            ([code, name, note, debit, credit]) => html`<tr>
              <td class="code">${code}</td><td>${name}</td><td>${note}</td><td class="num">${debit}</td><td class="num">${credit}</td>
            </tr>`,
          )}</tbody>
          <tfoot><tr class="total"><td colspan="3">الإجمالي</td><td class="num">1,477,670.36</td><td class="num">1,477,670.36</td></tr></tfoot>
        </table></div>
      </div>
      <footer class="modal-footer">${cancelButton('إغلاق')}<button class="btn btn-primary">${icon('print')}طباعة القيد</button></footer>`,
    'modal-lg',
  )
}

/** The factors by which the spending of each month differs from an ordinary one. */
const SEASON = [1, 0.96, 1.18, 1.04, 1, 0.98, 0.91, 0.93, 1.02, 1.05, 1.09, 1.24]
const BUDGET = [
  ['الرواتب والأجور', 182_400],
  ['إيجار المعارض والمستودعات', 64_500],
  ['الكهرباء والمياه', 11_870],
  ['الدعاية والتسويق', 27_300],
  ['صيانة السيارات والمعدات', 9_640],
] as const

/** modal-xl: a table that needs the whole width. */
export function showBudget(): void {
  openModal(
    html`
      ${modalHeader('الموازنة التقديرية 2026')}
      <div class="modal-body">
        <div class="modal-table-scroll">
          <table class="table">
            <thead><tr><th>الحساب</th>${MONTH_NAMES.map((month) => html`<th class="num">${month}</th>`)}</tr></thead>
            <tbody>${BUDGET.map(
              ([name, amount]) => html`<tr>
                <td style="white-space: nowrap">${name}</td>
                ${SEASON.map((factor) => html`<td class="num">${numberText(Math.round(amount * factor))}</td>`)}
              </tr>`,
            )}</tbody>
          </table>
        </div>
      </div>
      <footer class="modal-footer">${cancelButton('إغلاق')}</footer>`,
    'modal-xl',
  )
}
