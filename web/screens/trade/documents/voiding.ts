/** Voids an invoice, for a reason. */
import { approvalField, callApi, html, linesField, openForm, showToast } from '../../../kit/index.ts'
import { erpModules } from '../../../shell/modules.ts'
import { withRight } from '../../../shell/session.ts'
import { notice } from '../../fiscal/display.ts'
import { tradeChanged } from '../changes.ts'
import { SIDES, type Side } from '../sides.ts'

interface Texts {
  title: string
  warning: string
  placeholder: string
  done: string
}

const TEXTS: Record<Side, Texts> = {
  sales: {
    title: 'إلغاء فاتورة مبيعات',
    warning:
      'سيتم عكس أثر الفاتورة المالي والمخزني وإعادة الأصناف إلى المستودع، وتحديث رصيد العميل، وإنشاء قيد محاسبي عكسي تلقائي وفقاً للمعايير المحاسبية.',
    placeholder: 'اكتب سبب إلغاء الفاتورة بالتفصيل...',
    done: 'تم إلغاء فاتورة المبيعات وعكس القيود بنجاح.',
  },
  purchases: {
    title: 'إلغاء فاتورة مشتريات',
    warning:
      'سيتم عكس أثر الفاتورة المالي والمخزني وخصم الأصناف من المستودع، وتحديث حساب المورد، وإنشاء قيد محاسبي عكسي تلقائي.',
    placeholder: 'اكتب سبب إلغاء فاتورة المشتريات...',
    done: 'تم إلغاء فاتورة المشتريات وعكس القيود بنجاح.',
  },
}

async function openVoiding(side: Side, id: string, number: string): Promise<void> {
  const { title, warning, placeholder, done } = TEXTS[side]
  const voided = await openForm<{ reason: string; txPassword: string }, unknown>({
    title: `${title} (${number})`,
    sign: 'warning',
    body: html`${notice('danger', 'warning', html`<b>تنبيه هام:</b> ${warning}`)}
      ${linesField({ id: 'reason', label: 'سبب الإلغاء', required: true, more: html`placeholder="${placeholder}"` })}
      ${approvalField({
        id: 'txPassword',
        label: 'كلمة مرور تعديل وحذف الحركات (إذا تم تفعيلها)',
        required: false,
        hint: 'كلمة المرور المخصصة المعتمدة من مدير الشركة لمنع التعديل غير المصرح به.',
        more: html`placeholder="أدخل كلمة مرور حماية العمليات المالية..."`,
      })}`,
    leave: 'تراجع',
    submit: { label: 'تأكيد إلغاء الفاتورة', busy: 'جاري الإلغاء...', danger: true },
    onSubmit: ({ reason, txPassword }) =>
      callApi('POST', `tenant/${SIDES[side].paths.invoices}/${id}/void`, {
        reason: reason.trim(),
        txPassword,
      }),
  })
  if (!voided) return
  showToast(voided.message || done, 'success')
  await tradeChanged(side, 'invoices', SIDES[side].mutation('invoice', 'void'))
}

Object.assign(erpModules, {
  openVoidPurchaseInvoiceModal: (id: string, number: string) => openVoiding('purchases', id, number),
  ...withRight('sales.invoice.cancel', {
    openVoidSalesInvoiceModal: (id: string, number: string) => openVoiding('sales', id, number),
  }),
})
