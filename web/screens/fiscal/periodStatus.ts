/** Dialogs that close and reopen a period. Both require a manager's approval. */

import type { Finding, PeriodCloseCheck } from '../../../src/ledger/fiscal/periodReview.ts'
import type { AccountingPeriod } from '../../../src/ledger/fiscal/periods.ts'
import { wordBadge } from '../../frame/index.ts'
import {
  type Answer,
  act,
  approvalField,
  bidi,
  callApi,
  callMember,
  cancelButton,
  closeModal,
  type Html,
  html,
  modalHeader,
  notice,
  openForm,
  openModal,
  refusedField,
  type Success,
  showToast,
  statusCard,
  textareaField,
} from '../../kit/index.ts'
import { addMembers, erpModules } from '../../shell/modules.ts'
import { withRight } from '../../shell/session.ts'
import { openAccountingTab } from './changes.ts'
import { PERIOD_STATUS, rangeOf } from './display.ts'
import { refreshSelection } from './selection/screen.ts'

const CLOSING = {
  title: 'التحقق المسبق وإغلاق الفترة المحاسبية',
  note: 'مراجعة قيود الفترة والتأكد من استيفاء الشروط المحاسبية',
  icon: 'lock',
} as const

const CHECKING = statusCard({
  state: 'loading',
  title: 'جاري فحص الحسابات والقيود المحاسبية للفترة...',
  text: 'التحقق من مسودات القيود، عدم اتزان الدفاتر، وتوافق السنة المالية',
})

const checkPeriod = (periodId: string): Promise<Answer<PeriodCloseCheck>> =>
  callApi('GET', `tenant/accounting-periods/${periodId}/pre-close-validation`)

/** Checks the period first, and offers to close it only if nothing prevents that. */
export async function openClosePeriodModal(periodId: string): Promise<void> {
  let isDialogClosed = false
  const dialogClosed = openModal(CHECKING, 'modal-md')
  void dialogClosed.then(() => {
    isDialogClosed = true
  })
  const check = await checkPeriod(periodId)
  if (isDialogClosed) return
  if (!check.ok)
    return showDialog(
      html`<p class="form-error" role="alert"><b>خطأ في قراءة بيانات الفترة:</b> ${bidi(check.message)}</p>`,
    )
  if (!check.data.canClose) return showDialog(review(check.data), toEntriesButton())

  const closed = await openForm<{ acknowledged: boolean; managerPassword: string }, AccountingPeriod>({
    ...CLOSING,
    body: html`${review(check.data)}
      <label class="check"><input type="checkbox" name="acknowledged"
        >أقر بأنني قمت بمراجعة حركة القيود اليومية والحسابات، وأطلب إغلاق الفترة المحاسبية لمنع أي ترحيل جديد فيها.</label>
      ${approvalField({
        label: 'كلمة مرور المدير للاعتماد المحاسبي',
        hint: 'مطلوبة لتأكيد الأمان والصلاحيات الرقابية للإغلاق المالي',
        more: html`placeholder="أدخل كلمة المرور للاعتماد..."`,
      })}`,
    submit: { label: 'تأكيد إغلاق الفترة', busy: 'جاري الإغلاق والاعتماد...', danger: true },
    onOpen: demandAcknowledgement,
    onSubmit: ({ managerPassword }) =>
      callApi('POST', `tenant/accounting-periods/${periodId}/close`, { managerPassword }),
  })
  await showChange(closed)
}

function showDialog(body: Html, more?: Html): void {
  void openModal(
    html`${modalHeader(CLOSING)}<div class="modal-body">${body}</div>
      <footer class="modal-footer">${cancelButton('إغلاق')}${more}</footer>`,
    'modal-md',
  )
}

const toEntriesButton = (): Html =>
  html`<button type="button" class="btn btn-primary" ${act('click', goToEntries)}
    >الانتقال لقيود اليومية لتسوية المعلقات</button>`

function goToEntries(): unknown {
  closeModal(true)
  return openAccountingTab('entries')
}

function review({ period, fiscalYear, blockingReasons, warnings }: PeriodCloseCheck): Html {
  return html`<dl class="facts">
      <div><dt>السنة المالية:</dt><dd>${fiscalYear.name}</dd></div>
      <div><dt>الفترة المحاسبية:</dt><dd>${period.name} (رقم ${period.period_number})</dd></div>
      <div><dt>نطاق التواريخ:</dt><dd>${rangeOf(period)}</dd></div>
      <div><dt>الحالة الحالية:</dt><dd>${wordBadge(PERIOD_STATUS, period.status)}</dd></div>
    </dl>
    ${
      blockingReasons.length > 0 &&
      notice(
        'danger',
        'warning',
        html`<strong>موانع إغلاق محاسبية إلزامية (يجب تسويتها أولاً):</strong>${findings(blockingReasons)}
          <p>النظام يمنع إغلاق أي فترة تحتوي على مسودات قيود غير معتمدة أو قيود غير متزنة للحفاظ على موثوقية القوائم المالية.</p>`,
      )
    }
    ${
      warnings.length > 0 &&
      notice('warning', 'warning', html`<strong>تنبيهات محاسبية (تحذير):</strong>${findings(warnings)}`)
    }`
}

const findings = (list: readonly Finding[]): Html =>
  html`<ul>${list.map(
    ({ message, details }) =>
      html`<li>${bidi(message)} ${details && html`<small class="cell-note">(<bdi>${details}</bdi>)</small>`}</li>`,
  )}</ul>`

function demandAcknowledgement(form: HTMLFormElement): void {
  const box = form.elements.namedItem('acknowledged') as HTMLInputElement
  const button = form.querySelector('.btn-danger') as HTMLButtonElement
  const follow = () => {
    button.disabled = !box.checked
  }
  box.addEventListener('change', follow)
  follow()
}

const SHORTEST_REASON = 5

export async function openReopenPeriodModal(periodId: string): Promise<void> {
  const check = await checkPeriod(periodId)
  const reopened = await openForm<{ reason: string; managerPassword: string }, AccountingPeriod>({
    title: 'إعادة فتح الفترة المحاسبية المغلقة',
    note: 'إجراء استثنائي يتطلب تفويضاً إدارياً وسبباً تدقيقياً موثقاً',
    body: html`${notice(
      'warning',
      'shield',
      html`<strong>تنبيه أمني وتدقيقي:</strong> إعادة فتح الفترة يتيح إدخال قيود أو تعديل سندات في فترة منتهية. سيتم
        تسجيل اسم المستخدم وتاريخ العملية وسبب الفتح بشكل دائم في سجل الرقابة والتدقيق (Audit Trail) ولن يتم تعديل أي أرصدة سابقة تلقائياً.`,
    )}
      ${check.ok && periodFacts(check.data)}
      ${textareaField({
        id: 'reason',
        label: 'سبب إعادة فتح الفترة (إلزامي لأغراض التدقيق الرقابي)',
        hint: 'يجب ألا يقل السبب عن 5 أحرف لتسجيله في السجل الرقابي',
        required: true,
        more: html`placeholder="أدخل سبب إعادة فتح الفترة (مثال: إجراء قيد تسوية ختامي معتمد من المحاسب القانوني)..."`,
      })}
      ${approvalField({ label: 'كلمة مرور المدير للاعتماد', more: html`placeholder="كلمة المرور..."` })}`,
    submit: { label: 'تأكيد إعادة فتح الفترة', busy: 'جاري الفتح والتسجيل...' },
    onSubmit: ({ reason, managerPassword }) =>
      reason.trim().length < SHORTEST_REASON
        ? refusedField('reason', 'يرجى إدخال سبب معتبر لإعادة فتح الفترة (5 أحرف على الأقل).')
        : callApi('POST', `tenant/accounting-periods/${periodId}/reopen`, {
            reason: reason.trim(),
            managerPassword,
          }),
  })
  await showChange(reopened)
}

const periodFacts = ({ period, fiscalYear }: PeriodCloseCheck): Html =>
  html`<dl class="facts">
    <div><dt>الفترة:</dt><dd>${period.name}</dd></div>
    <div><dt>السنة:</dt><dd>${fiscalYear.name}</dd></div>
    <div><dt>نطاق التواريخ:</dt><dd>${rangeOf(period)}</dd></div>
  </dl>`

async function showChange(success: Success<AccountingPeriod> | null): Promise<void> {
  if (!success) return
  erpModules._cachedFiscalYearStatus = null
  showToast(success.message, 'success')
  if (!(await refreshSelection())) await callMember('switchAccTab', 'fiscal')
}

export const members = addMembers(
  withRight('accounting.journal.edit', { openClosePeriodModal, openReopenPeriodModal }),
)
