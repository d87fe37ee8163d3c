/** Materials on their way from the warehouse to the production line. */
import { readNumber, round } from '../../../../core/numbers.ts'
import type { ProductionOrderDetails } from '../../../../src/manufacturing/orders/orders.ts'
import { getLocalToday } from '../../../engines/index.ts'
import { numberText, postOnlyOnPurpose } from '../../../frame/index.ts'
import { type Html, html, latest, lineInput, openForm, refusedAt, showToast } from '../../../kit/index.ts'
import { erpModules } from '../../../shell/modules.ts'
import { withRight } from '../../../shell/session.ts'
import { assertFiscalYearModifiable } from '../../fiscal/model.ts'
import { formatProductUnit } from '../../stock/units.ts'
import { orderMoved } from '../changes.ts'
import { loadOrder, postingTo } from './orders.ts'

type Line = ProductionOrderDetails['materialIssues'][number]

const fieldOf = (index: number): string => `issue-${index}`

async function openIssueMaterialsModal(id: string): Promise<void> {
  if (!assertFiscalYearModifiable()) return
  const isLatest = latest(openIssueMaterialsModal)
  const order = await loadOrder(id)
  if (!order || !isLatest()) return
  const lines = order.materialIssues
  const post = postingTo(id, { kind: 'mat_issue_', path: 'issue-materials' })
  const issued = await openForm<Record<string, string>, ProductionOrderDetails>({
    title: `صرف خامات لأمر الإنتاج: ${order.order_number}`,
    sign: 'inventory',
    size: 'modal-lg',
    body: html`<p>حدد الكميات المطلوب صرفها من مستودع <b>${order.source_warehouse_name || 'الرئيسي'}</b> لخط الإنتاج (يمكنك صرف كميات إضافية حسب حاجة التشغيل):</p>
      <div class="table-wrap"><table class="table">
        <thead><tr><th>المادة الخام</th><th>المخطط</th><th>المصروف مسبقاً</th><th>المتاح بالمستودع</th><th>كمية الصرف الحالية</th></tr></thead>
        <tbody>${lines.map(drawLine)}</tbody>
      </table></div>`,
    submit: { label: 'تأكيد صرف الخامات', busy: 'جاري صرف الخامات...' },
    onOpen: postOnlyOnPurpose,
    onSubmit: (fields) => {
      const entered = lines.map((line, i) => ({ line, i, quantity: readNumber(fields[fieldOf(i)]?.trim()) }))
      const wrong = entered.find(({ quantity }) => !(quantity >= 0))
      if (wrong)
        return refusedAt(
          fieldOf(wrong.i),
          `الكمية المدخلة للصنف (${wrong.line.raw_material_name || 'المادة الخام'}) غير صالحة. يرجى إدخال رقم موجب.`,
        )
      const items = entered
        .filter(({ quantity }) => quantity > 0)
        .map(({ line, quantity }) => ({ productId: line.product_id, quantity }))
      if (items.length === 0) return refusedAt(fieldOf(0), 'يرجى إدخال كمية موجبة لصنف واحد على الأقل.')
      return post({ items, date: getLocalToday(), asRead: { materialIssues: lines.map(requirement) } })
    },
  })
  if (!issued) return
  showToast(issued.message || 'تم صرف الخامات بنجاح.', 'success')
  await orderMoved()
}

/** What the dialog proposes goes by this: somebody else may have issued the same meanwhile. */
const requirement = ({ product_id, planned_quantity, issued_quantity }: Line) => ({
  ...{ product_id, planned_quantity, issued_quantity },
})

function drawLine(line: Line, index: number): Html {
  const { raw_material_name: name, raw_material_unit, warehouse_available_quantity: available } = line
  const remaining = Math.max(0, round(line.remaining_to_issue, 4))
  const unit = formatProductUnit(raw_material_unit)
  const look = available <= 0 ? 'text-danger' : available < remaining ? 'text-warning' : 'text-success'
  return html`<tr>
    <td class="strong">${name}${remaining === 0 && html`<small class="cell-note">(تم صرف المخطط - صرف إضافي)</small>`}</td>
    <td>${numberText(line.planned_quantity)} ${unit}</td><td>${numberText(line.issued_quantity)}</td>
    <td class="strong ${look}">${numberText(available)} ${unit}</td>
    <td>${lineInput({
      name: fieldOf(index),
      label: `كمية الصرف: ${name}`,
      type: 'amount',
      value: remaining || '',
      more: html`id="${fieldOf(index)}" placeholder="${remaining || '0.00'}"`,
    })}</td>
  </tr>`
}

Object.assign(erpModules, withRight('manufacturing.consumption.create', { openIssueMaterialsModal }))
