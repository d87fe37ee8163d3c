/** Actions on a production order: release, cancel, reverse a receipt, close. */
import type { ProtectionConfig } from '../../../../src/access/protection.ts'
import type { ProductionOrderDetails } from '../../../../src/manufacturing/orders/orders.ts'
import { getLocalToday, moneyText } from '../../../engines/index.ts'
import { numberText } from '../../../frame/index.ts'
import {
  approvalField,
  askToConfirm,
  callApi,
  confirmDialog,
  html,
  inputField,
  latest,
  pickFields,
  refusedField,
  showToast,
  submitWithToast,
} from '../../../kit/index.ts'
import { addMembers } from '../../../shell/modules.ts'
import { tabAfterAction } from '../../../shell/router.ts'
import { withRight } from '../../../shell/session.ts'
import { cancellationDayField, loadProposedDay } from '../../fiscal/cancellationDay.ts'
import { assertFiscalYearModifiable } from '../../fiscal/model.ts'
import { formatProductUnit } from '../../stock/units.ts'
import { type ManufacturingTab, manufacturingChanged, orderMoved } from '../changes.ts'
import { loadOrder, pathOf } from './orders.ts'

async function handleReleaseProductionOrder(id: string): Promise<void> {
  const question =
    'هل أنت متأكد من إطلاق أمر الإنتاج للتشغيل؟ سيتم فحص الفترات المالية والتحقق من توفر المواد الخام.'
  if (!(await askToConfirm(question))) return
  const next = tabAfterAction<ManufacturingTab>('orders')
  const answer = await submitWithToast(id, 'جارٍ إطلاق أمر الإنتاج...', () =>
    callApi('POST', `${pathOf(id)}/release`),
  )
  if (!answer) return
  if (!answer.ok) return showToast(answer.message || 'تعذر إطلاق أمر الإنتاج', 'error')
  showToast(answer.message || 'تم إطلاق أمر الإنتاج بنجاح.', 'success')
  await manufacturingChanged(next())
}

const DEFAULT_REASON = 'إلغاء أمر الإنتاج بناء على رغبة المستخدم'

async function handleCancelProductionOrder(id: string): Promise<void> {
  const isLatest = latest(handleCancelProductionOrder)
  const order = await loadOrder(id)
  if (!order) return
  if (order.status === 'COMPLETED') return showToast('لا يمكن إلغاء أمر إنتاج مكتمل ومغلق نهائياً.', 'error')
  if (order.produced_quantity > 0)
    return showToast('لا يمكن إلغاء أمر الإنتاج بعد استلام كميات مصنعة تامة الصنع.', 'error')
  const protection = await loadProtection()
  if (!isLatest()) return
  if (protection.isLocked) {
    const minutes = Math.ceil(protection.remainingLockSeconds / 60)
    return showToast(
      `تم قفل عمليات التحقق مؤقتاً لحماية النظام. يرجى الانتظار لمدة ${minutes} دقيقة.`,
      'error',
    )
  }
  const cancelled = await confirmCancellation(order, protection.enabled)
  if (cancelled) await orderMoved()
}

type Protection = Pick<ProtectionConfig, 'enabled' | 'isLocked' | 'remainingLockSeconds'>

/**
 * If the status cannot be loaded, the dialog opens without the password field; the server then asks for the
 * password by refusing the request.
 */
async function loadProtection(): Promise<Protection> {
  const answer = await callApi<Protection>('GET', 'tenant/transaction-security/status')
  if (answer.ok) return answer.data
  console.warn('Could not check transaction security status:', answer.message)
  return { enabled: false, isLocked: false, remainingLockSeconds: 0 }
}

function confirmCancellation(order: ProductionOrderDetails, isProtected: boolean) {
  const { id, order_number, product_name, target_quantity, product_unit, materialIssues } = order
  const hasIssues = materialIssues.some(({ issued_quantity }) => issued_quantity > 0)
  return confirmDialog<{ reason: string; managerPassword?: string } & Record<string, string>, unknown>({
    title: `تأكيد إلغاء أمر الإنتاج (${order_number})`,
    icon: 'warning',
    note: `المنتج: ${product_name} (${numberText(target_quantity)} ${formatProductUnit(product_unit)})`,
    size: 'modal-md',
    text: hasIssues
      ? 'تنبيه: تم صرف مواد خام لهذا الأمر. سيؤدي الإلغاء إلى عكس حركات الصرف وإعادة المواد إلى مستودعاتها الأصلية وتخفيض الإنتاج تحت التشغيل (WIP).'
      : 'سيتم تحويل حالة أمر الإنتاج إلى ملغي (CANCELLED) وإيقاف كافة العمليات المرتبطة به.',
    more: html`${inputField({ id: 'reason', label: 'سبب الإلغاء', required: true, value: DEFAULT_REASON, more: html`placeholder="أدخل سبب إلغاء أمر الإنتاج..."` })}
      ${
        isProtected &&
        approvalField({
          label: 'كلمة مرور مدير النظام المعتمدة',
          isAsked: true,
          // Focus the password, because the reason is already filled in.
          more: html`placeholder="أدخل كلمة مرور حماية العمليات..." autofocus`,
        })
      }`,
    submit: { label: 'تأكيد الإلغاء نهائياً', busy: 'جاري الإلغاء...', danger: true },
    onSubmit: (fields) => {
      const reason = fields.reason.trim()
      const password = fields.managerPassword?.trim()
      const approval = password ? { adminApproval: { password, reason } } : {}
      // Lets the server refuse if another user has issued materials meanwhile, which the cancellation would
      // return.
      const asRead = pickFields(order, 'has_issued_materials')
      return callApi('POST', `${pathOf(id)}/cancel`, { reason, ...approval, asRead })
    },
    done: 'تم إلغاء أمر الإنتاج بنجاح.',
  })
}

/** Reverses the latest receipt: its goods leave stock, and their cost returns to work in progress. */
async function openReverseReceiptModal(id: string): Promise<void> {
  const [order, proposed] = await Promise.all([loadOrder(id), loadProposedDay(`production-orders/${id}`)])
  const receipt = order?.receipts[0]
  if (!order || !receipt || !proposed) return
  const { quantity, warehouse_name, receipt_date } = receipt
  const reversed = await confirmDialog<{ date: string; quantity: string; reason: string }, unknown>({
    title: `عكس استلام منتج تام (${order.order_number})`,
    icon: 'undo',
    note: `${order.product_name}: ${numberText(quantity)} ${formatProductUnit(order.product_unit)} بتاريخ ${receipt_date ?? '-'}`,
    size: 'modal-md',
    text: `تخرج الكمية من ${warehouse_name || 'المستودع'}، وتعود تكلفتها إلى الإنتاج تحت التشغيل، ويبقى الأمر مفتوحاً إلى أن تُستلم الكمية الصحيحة.`,
    more: html`${inputField({ id: 'quantity', label: 'الكمية الصحيحة', type: 'amount', least: 0, value: 0, hint: 'تُستلم بدلاً منها في الحال، حتى لو بيع بعضها. اتركها 0 إن لم يُستلم شيء.' })}
      ${cancellationDayField(proposed, { label: 'تاريخ العكس', hint: (date) => `تاريخ الاستلام نفسه: ${date}.` })}
      ${inputField({ id: 'reason', label: 'سبب العكس', required: true, value: 'استلام مسجل بالخطأ' })}`,
    submit: { label: 'تأكيد عكس الاستلام', busy: 'جاري العكس...', danger: true },
    onSubmit: ({ date, quantity, reason }) =>
      callApi('POST', `${pathOf(id)}/reverse-receipt`, {
        receiptId: receipt.id,
        date,
        quantity,
        reason: reason.trim(),
      }),
    done: 'تم عكس استلام المنتج التام بنجاح.',
  })
  if (reversed) await orderMoved()
}

/** Closes an order that will produce nothing more, if this was not already marked on its last receipt. */
async function openCloseProductionOrderModal(id: string): Promise<void> {
  if (!assertFiscalYearModifiable()) return
  const order = await loadOrder(id)
  if (!order) return
  const { order_number, produced_quantity: produced, target_quantity: target, wip_cost } = order
  const lastReceipt = order.receipts[0]?.receipt_date ?? ''
  const closed = await confirmDialog<{ date: string }, unknown>({
    title: `إقفال أمر الإنتاج (${order_number})`,
    icon: 'lock',
    size: 'modal-md',
    text: `استُلم ${numberText(produced)} من ${numberText(target)} ${formatProductUnit(order.product_unit)}، ولا يُستلم شيء بعد الإقفال. ما بقي من تكلفة الأمر في الإنتاج تحت التشغيل (${moneyText(wip_cost)}) يُقيد خسارة تصنيع، فأرجع أولاً ما لم يُستخدم من الخامات.`,
    more: inputField({
      id: 'date',
      label: 'تاريخ الإقفال',
      type: 'date',
      required: true,
      value: getLocalToday(),
    }),
    submit: { label: 'تأكيد الإقفال', busy: 'جارٍ الإقفال...', danger: true },
    onSubmit: ({ date }) => {
      if (date < lastReceipt)
        return refusedField('date', `لا يُقفل الأمر قبل آخر استلام لمنتجه (${lastReceipt}).`)
      const asRead = pickFields(order, 'produced_quantity', 'wip_cost')
      return callApi('POST', `${pathOf(id)}/close`, { date, asRead })
    },
    done: 'تم إقفال أمر الإنتاج بنجاح.',
  })
  if (closed) await orderMoved()
}

export const members = addMembers(
  withRight('manufacturing.order.post', { openReverseReceiptModal, openCloseProductionOrderModal }),
  withRight('manufacturing.order.approve', { handleReleaseProductionOrder }),
  withRight('manufacturing.order.cancel', { handleCancelProductionOrder }),
)
