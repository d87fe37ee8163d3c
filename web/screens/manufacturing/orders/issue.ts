/** The dialogs that issue materials to an order and return them. */
import { readNumber, round } from '../../../../core/numbers.ts'
import type { ProductionOrderDetails } from '../../../../src/manufacturing/orders/orders.ts'
import { getLocalToday } from '../../../engines/index.ts'
import { numberText, preventPostingByEnter } from '../../../frame/index.ts'
import {
  type Html,
  hasWholeYear,
  html,
  inputField,
  latest,
  lineInput,
  notice,
  openForm,
  refusedField,
  render,
  showToast,
} from '../../../kit/index.ts'
import { addMembers } from '../../../shell/modules.ts'
import { withRight } from '../../../shell/session.ts'
import { assertFiscalYearModifiable } from '../../fiscal/model.ts'
import { formatProductUnit } from '../../stock/units.ts'
import { orderMoved } from '../changes.ts'
import { createPosting, loadOrder } from './orders.ts'

type Line = ProductionOrderDetails['materialIssues'][number]

const fieldOf = (index: number): string => `issue-${index}`

async function openIssueMaterialsModal(id: string): Promise<void> {
  if (!assertFiscalYearModifiable()) return
  const isLatest = latest(openIssueMaterialsModal)
  const order = await loadOrder(id, getLocalToday())
  if (!order || !isLatest()) return
  const lines = order.materialIssues
  const post = createPosting(id, { kind: 'mat_issue_', path: 'issue-materials' })
  const issued = await openForm<Record<string, string>, ProductionOrderDetails>({
    title: `صرف خامات لأمر الإنتاج: ${order.order_number}`,
    icon: 'inventory',
    size: 'modal-lg',
    body: html`<p>حدد الكميات المطلوب صرفها من مستودع <b>${order.source_warehouse_name || 'الرئيسي'}</b> لخط الإنتاج (يمكنك صرف كميات إضافية حسب حاجة التشغيل):</p>
      ${dayField('تاريخ الصرف')}
      <div class="table-wrap"><table class="table">
        <thead><tr><th>المادة الخام</th><th>المخطط</th><th>المصروف مسبقاً</th><th>المتاح بالمستودع</th><th>كمية الصرف الحالية</th></tr></thead>
        <tbody>${lines.map(drawLine)}</tbody>
      </table></div>`,
    submit: { label: 'تأكيد صرف الخامات', busy: 'جاري صرف الخامات...' },
    onOpen: (form) => {
      preventPostingByEnter(form)
      showStockOfDay(form, id, lines)
    },
    onSubmit: (fields) => postItems(lines, fields, post),
  })
  if (!issued) return
  showToast(issued.message || 'تم صرف الخامات بنجاح.', 'success')
  await orderMoved()
}

/**
 * Materials that were issued by mistake or left over become a loss when the order is closed, unless they are
 * returned.
 */
async function openReturnMaterialsModal(id: string): Promise<void> {
  if (!assertFiscalYearModifiable()) return
  const isLatest = latest(openReturnMaterialsModal)
  const order = await loadOrder(id)
  if (!order || !isLatest()) return
  const lines = order.materialIssues.filter(({ issued_quantity }) => issued_quantity > 0)
  const post = createPosting(id, { kind: 'mat_ret_', path: 'return-materials' })
  const returned = await openForm<Record<string, string>, ProductionOrderDetails>({
    title: `إرجاع خامات من أمر الإنتاج: ${order.order_number}`,
    icon: 'undo',
    size: 'modal-lg',
    body: html`<p>حدد الكميات التي لم تُستخدم، لتعود إلى مستودع <b>${order.source_warehouse_name || 'الرئيسي'}</b>:</p>
      ${isOverIssued(order) && notice('warning', 'warning', OVER_ISSUED_HINT)}
      ${dayField('تاريخ الإرجاع')}
      <div class="table-wrap"><table class="table">
        <thead><tr><th>المادة الخام</th><th>المصروف</th><th>أُرجع منه</th><th>الكمية المرتجعة الآن</th></tr></thead>
        <tbody>${lines.map(
          (line, i) => html`<tr>
            <td class="strong">${line.raw_material_name}</td>
            <td>${numberText(line.issued_quantity)} ${formatProductUnit(line.raw_material_unit)}</td>
            <td>${numberText(line.returned_quantity)}</td>
            <td>${quantityInput(i, `كمية الإرجاع: ${line.raw_material_name}`)}</td>
          </tr>`,
        )}</tbody>
      </table></div>`,
    submit: { label: 'تأكيد إرجاع الخامات', busy: 'جاري إرجاع الخامات...' },
    onOpen: preventPostingByEnter,
    onSubmit: (fields) => postItems(lines, fields, post),
  })
  if (!returned) return
  showToast(returned.message || 'تم إرجاع الخامات بنجاح.', 'success')
  await orderMoved()
}

/** True if finished goods may have taken a share of materials that were issued by mistake. */
const isOverIssued = ({ produced_quantity, materialIssues }: ProductionOrderDetails): boolean =>
  produced_quantity > 0 &&
  materialIssues.some((line) => line.issued_quantity - line.returned_quantity > line.planned_quantity)

const OVER_ISSUED_HINT = html`صُرف أكثر من المخطط، وحملت المنتجات المستلمة حصتها من تكلفته. إن كان الصرف خطأً فاعكس استلامها أولاً، ثم أرجع الخامات واستلمها من جديد.`

/** Checks the entered quantities and sends them. */
function postItems(
  lines: readonly Line[],
  fields: Record<string, string>,
  post: ReturnType<typeof createPosting>,
): ReturnType<typeof refusedField> | ReturnType<typeof post> {
  const entered = lines.map((line, i) => ({ line, i, quantity: readNumber(fields[fieldOf(i)]?.trim()) }))
  const wrong = entered.find(({ quantity }) => !(quantity >= 0))
  if (wrong)
    return refusedField(
      fieldOf(wrong.i),
      `الكمية المدخلة للصنف (${wrong.line.raw_material_name || 'المادة الخام'}) غير صالحة. يرجى إدخال رقم موجب.`,
    )
  const items = entered
    .filter(({ quantity }) => quantity > 0)
    .map(({ line, quantity }) => ({ productId: line.product_id, quantity }))
  if (items.length === 0) return refusedField(fieldOf(0), 'يرجى إدخال كمية موجبة لصنف واحد على الأقل.')
  return post({ items, date: fields.date, asRead: { materialIssues: lines.map(proposalBasis) } })
}

const dayField = (label: string): Html =>
  html`<div class="form-grid">${inputField({ id: 'date', label, type: 'date', required: true, value: getLocalToday() })}</div>`

/** Updates the stock of each material when the user changes the date. */
function showStockOfDay(form: HTMLFormElement, orderId: string, lines: readonly Line[]): void {
  const day = form.elements.namedItem('date') as HTMLInputElement
  day.addEventListener('change', async () => {
    if (!hasWholeYear(day.value)) return
    const isLatest = latest(form)
    const order = await loadOrder(orderId, day.value)
    if (!order || !isLatest()) return
    for (const [i, { product_id }] of lines.entries()) {
      const line = order.materialIssues.find((other) => other.product_id === product_id)
      if (line) render(form.querySelector(`#${availableCellId(i)}`) as Element, availableText(line))
    }
  })
}

const availableCellId = (index: number): string => `available-${index}`

const quantityInput = (index: number, label: string, proposed: number | '' = ''): Html =>
  lineInput({
    name: fieldOf(index),
    label,
    type: 'amount',
    value: proposed,
    more: html`id="${fieldOf(index)}" placeholder="${proposed || '0.00'}" ${index === 0 && html`autofocus`}`,
  })

/**
 * The proposed quantities are based on these figures. They are sent along, so that the server refuses if
 * another user has issued the same materials meanwhile.
 */
const proposalBasis = ({ product_id, planned_quantity, issued_quantity }: Line) => ({
  product_id,
  planned_quantity,
  issued_quantity,
})

const remainingOf = (line: Line): number => Math.max(0, round(line.remaining_to_issue, 4))

function availableText(line: Line): Html {
  const available = line.warehouse_available_quantity
  const look =
    available <= 0 ? 'text-danger' : available < remainingOf(line) ? 'text-warning' : 'text-success'
  return html`<b class="${look}">${numberText(available)} ${formatProductUnit(line.raw_material_unit)}</b>`
}

function drawLine(line: Line, index: number): Html {
  const name = line.raw_material_name
  const remaining = remainingOf(line)
  return html`<tr>
    <td class="strong">${name}${remaining === 0 && html`<small class="cell-note">(تم صرف المخطط - صرف إضافي)</small>`}</td>
    <td>${numberText(line.planned_quantity)} ${formatProductUnit(line.raw_material_unit)}</td><td>${numberText(line.issued_quantity)}</td>
    <td id="${availableCellId(index)}">${availableText(line)}</td>
    <td>${quantityInput(index, `كمية الصرف: ${name}`, remaining || '')}</td>
  </tr>`
}

export const members = addMembers(
  withRight('manufacturing.consumption.create', { openIssueMaterialsModal, openReturnMaterialsModal }),
)
