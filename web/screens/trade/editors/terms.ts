/**
 * The dialog for due date and notes of a posted purchase, for users who may edit purchases but not cancel and post
 * them.
 */
import type { InvoiceAnswer } from '../../../../src/trading/invoices/reading.ts'
import { approvalField, callApi, html, inputField, notice, openForm } from '../../../kit/index.ts'
import { tradeChanged } from '../changes.ts'
import { SIDES } from '../sides.ts'
import { invoiceAsRead } from './asRead.ts'

export async function openPurchaseTerms(invoice: InvoiceAnswer): Promise<void> {
  const { id, invoice_number, due_date, notes, lines } = invoice
  const { paths, mutation } = SIDES.purchases
  const saved = await openForm<{ due_date: string; notes: string; managerPassword: string }, InvoiceAnswer>({
    title: `تعديل فاتورة المشتريات (${invoice_number})`,
    icon: 'edit',
    body: html`${notice(
      'info',
      'info',
      html`هذه الفاتورة مرحلة. يمكنك تعديل تاريخ الاستحقاق والملاحظات، أما بقية بياناتها فيصححها من يملك صلاحيتي الترحيل والإلغاء.`,
    )}
      <div class="form-grid">
        ${inputField({ id: 'due_date', label: 'تاريخ الاستحقاق', type: 'date', value: due_date })}
        ${inputField({ id: 'notes', label: 'البيان والملاحظات', value: notes })}
        ${approvalField({ label: 'كلمة مرور المدير لحماية التعديل (إذا تم تفعيل الحماية)', required: false })}
      </div>`,
    submit: { label: 'حفظ التعديل', busy: 'جاري الحفظ...' },
    onSubmit: ({ managerPassword: password, ...terms }) =>
      callApi('PUT', `tenant/${paths.invoices}/${id}`, {
        ...terms,
        items: lines,
        asRead: invoiceAsRead(invoice),
        managerApproval: { password },
        isUnchanged: terms.due_date === (due_date ?? '') && terms.notes === (notes ?? ''),
      }),
    done: 'تم حفظ تاريخ الاستحقاق والملاحظات.',
  })
  if (saved) await tradeChanged('purchases', 'invoices', mutation('invoice', 'edit'))
}
