/** The dialog that receives finished goods of an order into stock. */
import { numberOrZero, round } from '../../../../core/numbers.ts'
import type { ProductionOrderDetails } from '../../../../src/manufacturing/orders/orders.ts'
import { getLocalToday } from '../../../engines/index.ts'
import { numberText, preventPostingByEnter } from '../../../frame/index.ts'
import {
  callMember,
  fact,
  html,
  inputField,
  latest,
  openForm,
  pickFields,
  refusedField,
  showToast,
  textareaField,
} from '../../../kit/index.ts'
import { addMembers } from '../../../shell/modules.ts'
import { withRight } from '../../../shell/session.ts'
import { assertFiscalYearModifiable } from '../../fiscal/model.ts'
import { formatProductUnit } from '../../stock/units.ts'
import { orderMoved } from '../changes.ts'
import { createPosting, loadOrder } from './orders.ts'

interface Fields {
  date: string
  quantity: string
  lotNumber: string
  markAsCompleted: boolean
  notes: string
}

/** Smaller quantities come from rounding. */
const TOLERANCE = 0.0001

async function openReceiveFinishedGoodsModal(id: string): Promise<void> {
  if (!assertFiscalYearModifiable()) return
  const isLatest = latest(openReceiveFinishedGoodsModal)
  const order = await loadOrder(id)
  if (!order || !isLatest()) return
  // `numberText` shows three decimals. If it rounds up, what it shows can be received.
  const maxQuantity = Math.max(order.max_receivable_quantity, round(order.max_receivable_quantity, 3))
  if (!hasMaterials(order) || maxQuantity <= TOLERANCE) {
    if (hasMaterials(order))
      showToast(
        'تم استلام كامل الكمية المصرح بها وفقاً للخامات المنصرفة حالياً. يرجى صرف خامات إضافية للمتابعة.',
        'warning',
      )
    else
      showToast(
        'لا يمكن استلام المنتج التام قبل صرف المواد الخام المطلوبة. يرجى صرف الخامات لأمر الإنتاج أولاً.',
        'error',
      )
    await callMember('openIssueMaterialsModal', id)
    return
  }
  await receive(order, maxQuantity)
}

function hasMaterials({ status, materialIssues, wip_cost }: ProductionOrderDetails): boolean {
  if (status === 'DRAFT' || status === 'RELEASED') return false
  const issued = materialIssues.reduce((total, { issued_quantity }) => total + issued_quantity, 0)
  return issued > TOLERANCE || numberOrZero(wip_cost) > TOLERANCE
}

async function receive(order: ProductionOrderDetails, maxQuantity: number): Promise<void> {
  const { id, order_number, remaining_quantity: remaining } = order
  const unit = formatProductUnit(order.product_unit)
  const post = createPosting(id, { kind: 'fg_recv_', path: 'receive-fg' })
  const limit = `الحد الأقصى المصرح باستلامه حالياً وفقاً للخامات المنصرفة: ${numberText(maxQuantity)} ${unit}`
  const received = await openForm<Fields, ProductionOrderDetails>({
    title: `استلام منتج تام لأمر الإنتاج: ${order_number}`,
    icon: 'check',
    body: html`<dl class="facts">
        ${fact('المنتج المستهدف:', order.product_name)}
        ${fact('المستهدف:', numberText(order.target_quantity))}
        ${fact('تم استلام:', numberText(order.produced_quantity))}
        ${fact('المتبقي:', `${numberText(remaining)} ${unit}`)}
      </dl>
      <div class="form-grid">
      ${inputField({
        id: 'quantity',
        label: 'الكمية المستلمة الآن',
        type: 'amount',
        required: true,
        value: Math.min(remaining, maxQuantity) || maxQuantity,
        hint: limit,
      })}
      ${inputField({ id: 'date', label: 'تاريخ الاستلام', type: 'date', required: true, value: getLocalToday() })}
      </div>
      ${inputField({ id: 'lotNumber', label: 'رقم التشغيلة / الدفعة (Lot Number - اختياري)', type: 'scanned', more: html`placeholder="مثال: LOT-202610-01"` })}
      <div class="field">
        <label class="check"><input type="checkbox" name="markAsCompleted">إتمام وإغلاق أمر الإنتاج نهائياً بهذه الدفعة (Final Completion)</label>
        <p class="field-hint">إذا تم تحديد هذا الخيار، سيتم تحويل حالة أمر الإنتاج إلى مكتمل (COMPLETED) بعد هذا الاستلام تلقائياً.</p>
      </div>
      ${textareaField({ id: 'notes', label: 'ملاحظات الاستلام', more: html`placeholder="أي ملاحظات استلام أو فحص ظاهري..."` })}`,
    submit: {
      label: 'تأكيد استلام المنتج التام وإيداعه بالمستودع',
      busy: 'جاري تسجيل الاستلام وإيداع المخزون...',
    },
    onOpen: preventPostingByEnter,
    onSubmit: ({ date, quantity: typed, lotNumber, notes, markAsCompleted }) => {
      const quantity = numberOrZero(typed)
      if (quantity < TOLERANCE) return refusedField('quantity', 'يرجى إدخال كمية استلام أكبر من الصفر.')
      if (quantity > maxQuantity)
        return refusedField('quantity', `${limit}. لاستلام المزيد، اختر «صرف إضافي» للأمر أولاً.`)
      return post({
        quantity,
        lotNumber: lotNumber.trim() || null,
        notes: notes.trim() || null,
        markAsCompleted,
        date,
        // Lets the server refuse if another user has received the same goods meanwhile.
        asRead: pickFields(order, 'produced_quantity'),
      })
    },
  })
  if (!received) return
  showToast(received.message || 'تم استلام المنتج التام بنجاح.', 'success')
  await orderMoved()
}

export const members = addMembers(withRight('manufacturing.order.post', { openReceiveFinishedGoodsModal }))
