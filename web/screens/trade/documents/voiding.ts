/** Voids an invoice, for a reason. */
import { html, showToast } from '../../../kit/index.ts'
import { erpModules } from '../../../shell/modules.ts'
import { withRight } from '../../../shell/session.ts'
import { tradeChanged } from '../changes.ts'
import { SIDES, type Side } from '../sides.ts'
import { askToVoid } from '../voiding.ts'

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
  const voided = await askToVoid({
    title: `${title} (${number})`,
    warning: html`<b>تنبيه هام:</b> ${warning}`,
    reason: html`placeholder="${placeholder}" data-missing="يرجى توضيح سبب إلغاء الفاتورة."`,
    submit: 'تأكيد إلغاء الفاتورة',
    path: `${SIDES[side].paths.invoices}/${id}/void`,
  })
  if (!voided) return
  showToast(voided.message || done, 'success')
  await tradeChanged(side, 'invoices', SIDES[side].mutation('invoice', 'void'))
}

Object.assign(
  erpModules,
  withRight(SIDES.sales.keys.cancel, {
    openVoidSalesInvoiceModal: (id: string, number: string) => openVoiding('sales', id, number),
  }),
  withRight(SIDES.purchases.keys.cancel, {
    openVoidPurchaseInvoiceModal: (id: string, number: string) => openVoiding('purchases', id, number),
  }),
)
