/** The details with which a user signs in, and a temporary password for a user who has forgotten his own. */
import type { UserLoginDetails } from '../../../../src/backoffice/people/directory.ts'
import type { TemporaryPasswordResult } from '../../../../src/backoffice/people/temporaryPasswords.ts'
import { badge } from '../../../frame/lists/wording.ts'
import {
  type ActEvent,
  act,
  cancelButton,
  copyText,
  fact,
  type Heading,
  type Html,
  html,
  icon,
  loadInDialog,
  modalHeader,
  notice,
  openModal,
  refused,
  render,
  showToast,
  submitWithButton,
} from '../../../kit/index.ts'
import { formatDate, saApi, signInName, statusBadge } from '../../frame/index.ts'
import { openResetPasswordModal } from './passwordReset.ts'
import { toggleUserStatus } from './status.ts'

const HEADING: Heading = {
  title: 'بيانات الدخول وإدارة الحساب',
  icon: 'key',
  note: 'استعراض بيانات الاعتماد والحالة الأمنية للمستخدم مع إمكانية إنشاء كلمة مرور مؤقتة',
}

export async function openUserLoginDetailsModal(id: string): Promise<void> {
  const user = await loadInDialog(
    {
      heading: HEADING,
      size: 'modal-md',
      wait: 'جارٍ تحميل بيانات دخول المستخدم بأمان...',
      failed: 'خطأ في تحميل بيانات الدخول',
    },
    saApi<UserLoginDetails>('GET', `users/${encodeURIComponent(id)}/credentials`, undefined, {
      fallback: 'فشل في استرجاع بيانات دخول المستخدم.',
    }),
  )
  if (user) void openModal(renderUserLoginDetailsModalContent(user), 'modal-md')
}

function renderUserLoginDetailsModalContent(user: UserLoginDetails): Html {
  const { id, name, email, status } = user
  const company = user.company_name ?? ''
  return html`${modalHeader(HEADING)}
    <div class="modal-body">
      ${facts(user)}
      ${notice(
        'info',
        'lock',
        html`<strong>خصوصية كلمات المرور وأمان الحساب:</strong> لا يتم تخزين كلمات المرور بصيغة نصية ولا يمكن استرجاع كلمة المرور الحالية للنظام لأسباب أمنية مشددة. يتم التحقق من كلمات المرور حصرياً عبر خوارزميات التجزئة الرياضية المشفرة (scrypt).`,
      )}
      <section class="temp-password">
        <h3>إنشاء كلمة مرور مؤقتة للمستخدم</h3>
        <p class="text-soft">في حال نسيان المستخدم لكلمة المرور أو الحاجة لمنحه وصولاً جديداً، يمكنك توليد كلمة مرور مؤقتة آمنة عشوائياً. سيتم إلغاء جميع جلسات المستخدم السابقة فورياً.</p>
        <div class="toolbar">
          <button type="button" class="btn btn-primary" ${act('click', generateCompanyUserTempPassword, id)}>${icon('key')}إنشاء كلمة مرور مؤقتة</button>
          <button type="button" class="btn" ${act('click', openResetPasswordModal, id, name, email ?? '', company)}>${icon('edit')}إعادة تعيين كلمة المرور</button>
        </div>
        <div class="temp-password-result" aria-live="polite"></div>
      </section>
    </div>
    <footer class="modal-footer">
      <button type="button" class="btn modal-first ${status === 'ACTIVE' && 'text-danger'}" ${act('click', toggleUserStatus, id, name, status, company)}>${
        status === 'ACTIVE'
          ? html`${icon('lock')}تعطيل الحساب وإنهاء جلساته`
          : html`${icon('check')}تفعيل الحساب الآن`
      }</button>
      ${cancelButton('إغلاق النافذة')}
    </footer>`
}

const facts = (user: UserLoginDetails): Html => html`<dl class="facts">
  ${fact('اسم الموظف / المستخدم:', html`<strong>${user.name}</strong>`)}
  ${fact('اسم تسجيل الدخول:', user.username ? signInName(user.username) : 'غير محدد')}
  ${fact('البريد الإلكتروني المسجل:', html`<bdi>${user.email || 'غير مسجل'}</bdi>`)}
  ${fact('المنشأة التابع لها:', user.company_name || 'منشأة عميل')}
  ${fact('المسمى / الدور الوظيفي:', badge(user.role_name))}
  ${fact('حالة الحساب:', statusBadge(user.status))}
  ${fact(
    'حالة كلمة المرور:',
    html`<span id="sa-password-state">${
      user.has_password
        ? badge('تم التعيين (مشفرة ومحمية بالتجزئة)', 'success')
        : badge('غير معينة بعد', 'warning')
    }</span>`,
  )}
  ${fact(
    'تاريخ آخر تغيير لكلمة المرور:',
    html`<span id="sa-password-changed">${
      user.password_changed_at ? formatDate(user.password_changed_at) : 'غير متوفر / لم تُسجل سابقة'
    }</span>`,
  )}
  ${fact('آخر نشاط لتسجيل الدخول:', user.last_login_at ? formatDate(user.last_login_at) : 'لم يسجل الدخول بعد')}
</dl>`

async function generateCompanyUserTempPassword(id: string, { currentTarget }: ActEvent<'click'>) {
  const button = currentTarget as HTMLButtonElement
  const box = button.closest('.modal-body') as HTMLElement
  const answer = await submitWithButton(button, 'جارٍ التوليد والتشفير...', async () => {
    const sent = await saApi<TemporaryPasswordResult>(
      'POST',
      `users/${encodeURIComponent(id)}/generate-temp-password`,
      undefined,
      { fallback: 'فشل في إنشاء كلمة المرور المؤقتة.' },
    )
    return sent.ok && !sent.data.tempPassword ? refused('لم يتم استلام كلمة المرور من الخادم.') : sent
  })
  if (!answer) return
  const result = box.querySelector('.temp-password-result') as HTMLElement
  if (!answer.ok) {
    // An earlier password must not look like the answer to this request.
    render(result, html`<p class="form-error">${answer.message}</p>`)
    return showToast(answer.message, 'error')
  }
  render(result, passwordResult(answer.data.tempPassword))
  render(button, html`${icon('refresh')}إعادة إنشاء كلمة مرور مؤقتة أخرى`)
  button.classList.remove('btn-primary')
  const [state, changed] = box.querySelectorAll('#sa-password-state, #sa-password-changed')
  if (state) render(state, badge('تم التعيين (كلمة مرور مؤقتة نشطة)', 'success'))
  if (changed) render(changed, badge('الآن (مؤقتة)', 'info'))
  result.scrollIntoView({ block: 'nearest' })
  showToast('تم إنشاء كلمة المرور المؤقتة بنجاح وإلغاء الجلسات السابقة.', 'success')
}

/** The only place where the password is shown. It cannot be read again once the dialog is closed. */
const passwordResult = (password: string): Html => html`
  <header><strong class="signed text-success">${icon('check')}تم إنشاء كلمة المرور المؤقتة بنجاح:</strong>${badge('تظهر لمرة واحدة فقط', 'warning')}</header>
  <div class="toolbar-box">
    <input class="input code" readonly aria-label="كلمة المرور المؤقتة" value="${password}">
    <button type="button" class="btn btn-primary" ${act('click', copyTempPasswordToClipboard)}>${COPY}</button>
  </div>
  <p class="text-soft"><strong>تنبيه أمني هام:</strong> تم تحديث تجزئة كلمة المرور في قاعدة البيانات وإلغاء جميع الجلسات السابقة للمستخدم. لن تظهر هذه الكلمة مرة أخرى بعد إغلاق هذه النافذة. يرجى نسخها وتسليمها للمستخدم لمطالبته بتغييرها عند أول تسجيل دخول.</p>`

const COPY = html`${icon('copy')}نسخ كلمة المرور`
const COPIED_MESSAGE_MS = 3000

async function copyTempPasswordToClipboard({ currentTarget: button }: ActEvent<'click'>): Promise<void> {
  const shown = button.previousElementSibling as HTMLInputElement
  const isCopied = await copyText(shown.value)
  shown.select()
  if (!isCopied) return showToast('يرجى تحديد كلمة المرور ونسخها يدوياً (Ctrl+C).', 'warning')
  render(button, html`${icon('check')}تم النسخ بنجاح!`)
  setTimeout(() => render(button, COPY), COPIED_MESSAGE_MS)
  showToast('تم نسخ كلمة المرور المؤقتة إلى الحافظة بنجاح.', 'success')
}
