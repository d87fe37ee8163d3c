/** Disables and enables the account of a user. */
import { fact, html, notice, openForm } from '../../../kit/index.ts'
import { refreshScreen, saApi } from '../../frame/index.ts'

/**
 * `next` is the status sent to the server, and the other fields are the dialog's wording.
 * `toggleUserStatus` also compares with this object to choose the icon and the look of the button.
 */
const DISABLE = {
  next: 'DISABLED',
  verb: 'تعطيل',
  title: 'تأكيد تعطيل حساب المستخدم',
  button: 'تأكيد تعطيل الحساب',
  text: notice(
    'warning',
    'warning',
    html`<strong>تحذير أمني هام:</strong> سيتم فوراً إنهاء كافة الجلسات النشطة للمستخدم على السحاب وتطبيق سطح المكتب، وإبطال رموز الدخول، ومنعه تماماً من الوصول إلى المنظومة ورفض أي طلبات قادمة من أجهزته.`,
  ),
}

const ACTIVATE = {
  next: 'ACTIVE',
  verb: 'تفعيل',
  title: 'تأكيد تفعيل حساب المستخدم',
  button: 'تأكيد تفعيل الحساب',
  text: html`<p>سيتم تنشيط وتفعيل حساب المستخدم وإعادة منحه إمكانية تسجيل الدخول إلى المنظومة واستخدام الصلاحيات المخولة له كالمعتاد.</p>`,
}

/** Asks for confirmation first. `company` is empty if the list behind the dialog shows it. */
export async function toggleUserStatus(
  id: string,
  name: string,
  status: string,
  company: string,
): Promise<void> {
  // Every status other than `ACTIVE` leads to activation, so an `INVITED` user is offered
  // `ACTIVATE`.
  const change = status === 'ACTIVE' ? DISABLE : ACTIVATE
  const { next, verb, title, button, text } = change
  const changed = await openForm({
    title,
    icon: change === DISABLE ? 'warning' : 'check',
    size: 'modal-sm',
    body: html`<dl class="facts">${fact('المستخدم المستهدف:', name)}${company && fact('المنشأة:', company)}</dl>${text}`,
    submit: { label: button, busy: 'جارٍ المعالجة...', danger: change === DISABLE },
    // Sends the target status that was fixed when the dialog opened, not a request to flip it.
    // Sending it twice therefore asks for the same status both times.
    onSubmit: () =>
      saApi(
        'PUT',
        `users/${encodeURIComponent(id)}/status`,
        { status: next },
        {
          fallback: 'فشل في تحديث حالة المستخدم.',
        },
      ),
    done: `تم ${verb} حساب المستخدم "${name}" بنجاح وإنهاء كافة الجلسات النشطة.`,
  })
  // The row still holds the old status, and its button would offer the same change again, so the
  // lists are loaded anew.
  if (changed) await refreshScreen()
}
