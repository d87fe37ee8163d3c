import { counted, countedAfter } from '../../../core/counting.ts'
import type { SuperAdminSettingsPayload } from '../../../src/backoffice/settings/payload.ts'
import { fact, type Html, html, icon } from '../../kit/index.ts'
import { formatDate } from '../frame/index.ts'
import { cardHead } from './cards.ts'
import { initClientInactivityTracker } from './inactivity.ts'
import { sessionsCard } from './sessions.ts'
import { settingsForm } from './settingsForm.ts'

const policy = settingsForm({
  id: 'sa-security-form',
  path: 'security',
  member: 'security',
  lists: [
    {
      name: 'session_timeout_minutes',
      id: 'sa-sec-timeout',
      label: 'مدة مهلة انتهاء الجلسة:',
      hint: 'يتم إبطال رمز الجلسة تلقائياً في قاعدة البيانات بعد انقضاء هذه المدة.',
      choices: [
        { id: 30, name: '30 دقيقة' },
        { id: 60, name: 'ساعة واحدة (60 دقيقة)' },
        { id: 240, name: '4 ساعات' },
        { id: 720, name: '12 ساعة' },
        { id: 1440, name: '24 ساعة (يوم كامل — الافتراضي)' },
        { id: 4320, name: '3 أيام' },
        { id: 10080, name: '7 أيام (أسبوع)' },
      ],
      nameOf: (minutes) => counted(Number(minutes), 'دقيقة'),
    },
    {
      name: 'inactivity_timeout_minutes',
      id: 'sa-sec-inactivity-min',
      label: 'الخروج التلقائي عند الخمول:',
      hint: 'إنهاء الجلسة فوراً عند عدم وجود أي نشاط للمستخدم.',
      choices: [
        { id: 5, name: 'بعد 5 دقائق من الخمول' },
        { id: 15, name: 'بعد 15 دقيقة من الخمول' },
        { id: 30, name: 'بعد 30 دقيقة من الخمول (الافتراضي)' },
        { id: 60, name: 'بعد 60 دقيقة من الخمول' },
      ],
      nameOf: (minutes) => `${countedAfter('بعد', Number(minutes), 'دقيقة')} من الخمول`,
      box: { name: 'inactivity_logout_enabled', id: 'sa-sec-inactivity-enable', label: 'تفعيل' },
    },
  ],
  save: { id: 'sa-sec-save-btn', label: 'حفظ إعدادات الأمان' },
  success: 'تم حفظ إعدادات الأمان بنجاح.',
  failure: 'فشل حفظ إعدادات الأمان.',
  onSaved: initClientInactivityTracker,
})

export const renderSecurityTab = (data: SuperAdminSettingsPayload): Html => html`
  <section class="card">
    ${cardHead('shield', 'سياسة أمان الجلسات وتسجيل الدخول', 'التحكم في مهلة صلاحية الجلسات والخروج التلقائي عند الخمول (تُفرض برمجياً من الخادم)')}
    ${policy()}
  </section>
  ${sessionsCard(data.sessions)}
  <div class="settings-pair">${failedCard(data.recentFailedLogins)}${lastSignInCard(data.lastSuccessfulLogin)}</div>`

const failedCard = (
  attempts: SuperAdminSettingsPayload['recentFailedLogins'],
): Html => html`<section class="card">
  ${cardHead('warning', 'محاولات تسجيل الدخول الفاشلة الأخيرة')}
  ${
    attempts.length === 0
      ? html`<p class="card-body signed text-success">${icon('check')}لا توجد محاولات دخول فاشلة مسجلة مؤخراً. النظام آمن تماماً.</p>`
      : html`<div class="table-wrap"><table class="table">
          <thead><tr><th scope="col">عنوان IP</th><th scope="col">الاسم المدخل</th><th scope="col">التوقيت</th></tr></thead>
          <tbody>${attempts.map(
            ({ ip_address, username, attempt_time }) =>
              html`<tr><td><bdi dir="ltr">${ip_address}</bdi></td><td><bdi>${username || '—'}</bdi></td><td>${formatDate(attempt_time)}</td></tr>`,
          )}</tbody>
        </table></div>`
  }
</section>`

const lastSignInCard = (
  last: SuperAdminSettingsPayload['lastSuccessfulLogin'],
): Html => html`<section class="card">
  ${cardHead('check', 'آخر تسجيل دخول ناجح')}
  <div class="card-body settings-form">
    <p>سجل الدخول الأخير المعتمد للمسؤول العام الرئيسي للمنظومة:</p>
    <dl class="facts">
      ${fact('التاريخ والوقت:', last ? formatDate(last.attempt_time) : '—')}
      ${fact('عنوان IP:', html`<bdi dir="ltr">${last?.ip_address || '127.0.0.1'}</bdi>`)}
    </dl>
    <p class="text-soft signed">${icon('lock')}يتم تسجيل كافة العمليات الإدارية في سجلات التدقيق المشفرة بشكل غير قابل للتعديل.</p>
  </div>
</section>`
