/** The administrator's sessions, with the buttons to end them. */
import type { ActiveSession } from '../../../src/backoffice/settings/sessions.ts'
import { badge } from '../../frame/lists/wording.ts'
import { act, confirmDialog, type Html, html, icon, showToast } from '../../kit/index.ts'
import { formatDate, refreshScreen, saApi } from '../frame/index.ts'
import { cardHead } from './cards.ts'

export const sessionsCard = (sessions: readonly ActiveSession[]): Html => html`<section class="card">
  ${cardHead(
    'computer',
    `الجلسات النشطة للمسؤول العام (${sessions.length})`,
    'استعراض وإلغاء الجلسات المفتوحة على الأجهزة والمتصفحات المختلفة',
    html`${
      sessions.length > 1 &&
      html`<button type="button" class="btn text-danger" ${act('click', revokeOtherSessionsPrompt)}>${icon('sign-out')}إنهاء كافة الجلسات الأخرى</button>`
    }`,
  )}
  <div class="table-wrap"><table class="table">
    <thead><tr><th scope="col">الجهاز / المتصفح</th><th scope="col">عنوان IP</th><th scope="col">تاريخ بدء الجلسة</th><th scope="col">تاريخ الانتهاء</th>
      <th scope="col" class="table-actions">الحالة / الإجراء</th></tr></thead>
    <tbody>${
      sessions.length > 0
        ? sessions.map(row)
        : html`<tr><td class="table-empty" colspan="5">لا توجد جلسات مسجلة حالياً.</td></tr>`
    }</tbody>
  </table></div>
</section>`

const row = ({
  id,
  device_description,
  ip_address,
  created_at,
  expires_at,
  is_current,
}: ActiveSession): Html =>
  html`<tr class="${is_current && 'session-here'}">
    <td><span class="signed">${icon('computer')}${device_description}</span></td>
    <td><bdi dir="ltr">${ip_address}</bdi></td>
    <td>${formatDate(created_at)}</td>
    <td>${formatDate(expires_at)}</td>
    <td class="table-actions">${
      is_current
        ? badge('الجلسة الحالية (هذا الجهاز)', 'success')
        : html`<button type="button" class="btn btn-sm text-danger" ${act('click', revokeSessionPrompt, id)}>${icon('sign-out')}إنهاء الجلسة</button>`
    }</td>
  </tr>`

async function revokeSessionPrompt(id: string): Promise<void> {
  const ended = await confirmDialog<object, unknown>({
    title: 'تأكيد إنهاء الجلسة',
    icon: 'sign-out',
    text: 'هل أنت متأكد من رغبتك في إنهاء هذه الجلسة؟ سيتم إبطال رمز الدخول فوراً ومنع الجهاز المرتبط بها من الوصول للنظام.',
    cancelLabel: 'إلغاء',
    submit: { label: 'تأكيد إنهاء الجلسة', busy: 'جارٍ إنهاء الجلسة...', danger: true },
    onSubmit: () =>
      saApi('DELETE', `settings/sessions/${encodeURIComponent(id)}`, undefined, {
        fallback: 'فشل إنهاء الجلسة.',
      }),
    done: 'تم إنهاء الجلسة بنجاح.',
  })
  if (ended) await refreshScreen()
}

async function revokeOtherSessionsPrompt(): Promise<void> {
  const ended = await confirmDialog<object, unknown>({
    title: 'إنهاء كافة الجلسات النشطة الأخرى',
    icon: 'sign-out',
    text: 'هل أنت متأكد من رغبتك في إبطال وإنهاء كافة الجلسات النشطة الأخرى؟ سيتم إخراج جميع المتصفحات والأجهزة الأخرى مع الإبقاء على جلستك الحالية فقط.',
    cancelLabel: 'إلغاء',
    submit: { label: 'تأكيد إنهاء كافة الجلسات الأخرى', busy: 'جارٍ إنهاء الجلسات...', danger: true },
    onSubmit: () =>
      saApi('POST', 'settings/sessions/revoke-others', undefined, { fallback: 'فشل إنهاء الجلسات.' }),
  })
  if (!ended) return
  showToast(ended.message || 'تم إنهاء كافة الجلسات الأخرى بنجاح.', 'success')
  await refreshScreen()
}
