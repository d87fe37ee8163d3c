/** Deletes unused accounts, and activates or deactivates others. */
import type { DeletionSafety } from '../../../../src/ledger/chart/deletion.ts'
import { formatMoneySuffix } from '../../../engines/index.ts'
import { promptBomAdminPassword } from '../../../frame/index.ts'
import {
  approvalField,
  askToConfirm,
  callApi,
  cancelButton,
  closeModal,
  type Html,
  html,
  loadingCard,
  modalHeader,
  openForm,
  openModal,
  showToast,
} from '../../../kit/index.ts'
import { addMembers } from '../../../shell/modules.ts'
import { tabAfterAction } from '../../../shell/router.ts'
import { withRight } from '../../../shell/session.ts'
import type { AccountingTab } from '../changes.ts'
import { switchAccTab } from '../workspace.ts'

/** Checks first whether the account can be deleted. If not, shows the reasons. */
export async function deleteAccount(id: string, name: string): Promise<void> {
  const heading = { title: `إدارة حذف الحساب المالي (${name})`, icon: 'delete' } as const
  const show = (body: Html, footer?: Html) =>
    openModal(
      html`${modalHeader(heading)}<div class="modal-body">${body}</div>
        ${footer && html`<footer class="modal-footer">${footer}</footer>`}`,
      'modal-md',
    )

  let isDialogClosed = false
  const dialogClosed = show(
    loadingCard('جاري فحص إمكانية الحذف والتحقق من سلامة القيود والروابط المحاسبية...'),
  )
  void dialogClosed.then(() => {
    isDialogClosed = true
  })
  const check = await callApi<DeletionSafety>('GET', `tenant/accounts/${id}/deletion-check`)
  if (isDialogClosed) return
  if (!check.ok) return void show(html`<p class="form-error">${check.message}</p>`, cancelButton('إغلاق'))
  if (!check.data.canDelete) return void show(obstacles(check.data), cancelButton('إغلاق'))

  const deleted = await openForm<{ managerPassword: string }, { message: string }>({
    ...heading,
    body: html`${clearance()}
      ${approvalField({
        label: 'كلمة مرور مدير النظام (مطلوبة لتأكيد الصلاحية الإدارية)',
        more: html`placeholder="أدخل كلمة مرور مدير النظام..."`,
      })}`,
    submit: { label: 'حذف الحساب نهائياً', busy: 'جاري الحذف النهائي...', danger: true },
    onSubmit: ({ managerPassword: password }) =>
      callApi('DELETE', `tenant/accounts/${id}`, { managerApproval: { password } }),
  })
  if (!deleted) return
  showToast(deleted.message, 'success')
  await switchAccTab('accounts')
}

const obstacles = ({ reasons }: DeletionSafety): Html =>
  html`<p class="text-danger"><b>لا يمكن حذف هذا الحساب نهائياً للأسباب المحاسبية التالية:</b></p>
    <ul>${reasons.map((reason) => html`<li>${reason}</li>`)}</ul>`

const clearance = (): Html =>
  html`<p class="text-success"><b>✓ تم التحقق: الحساب غير مستخدم وجاهز للحذف النهائي بأمان</b></p>
    <ul>
      <li>رصيد الحساب الحالي: <b>${formatMoneySuffix(0)}</b></li>
      <li>لا توجد أي قيود محاسبية أو حركات يومية مسجلة على الحساب.</li>
      <li>لا توجد حسابات فرعية تابعة له في شجرة الحسابات.</li>
      <li>غير مرتبط بأي عملاء أو موردين أو طرق دفع أو مصروفات.</li>
    </ul>
    <p class="text-danger"><b>تنبيه نهائي:</b> سيؤدي هذا الإجراء إلى مسح سجل هذا الحساب نهائياً من قاعدة البيانات ودليل الحسابات.</p>`

/** An inactive account keeps its entries, but forms no longer offer it. */
export async function toggleAccountActive(id: string, isActive: boolean): Promise<void> {
  const act = isActive ? 'تفعيل' : 'تعطيل'
  const question = `هل أنت متأكد من رغبتك في ${act} هذا الحساب المالي؟`
  if (!(await askToConfirm(question))) return
  closeModal(true)
  const approval = await promptBomAdminPassword(`${act} الحساب`, question)
  if (!approval) return
  const next = tabAfterAction<AccountingTab>('accounts')
  const answer = await callApi('POST', `tenant/accounts/${id}/toggle-active`, {
    is_active: isActive ? 1 : 0,
    managerApproval: { password: approval.password },
  })
  showToast(answer.message, answer.ok ? 'success' : 'error')
  if (answer.ok) await switchAccTab(next())
}

export const members = addMembers(
  withRight('accounting.account.delete', { deleteAccount }),
  withRight('accounting.account.edit', { toggleAccountActive }),
)
