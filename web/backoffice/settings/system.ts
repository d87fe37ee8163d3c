/*
 * Draws the system settings tab: a notice about what a backup covers, a card with the settings
 * form, and a pair of cards with server facts and backups. The form is set up once while the
 * module loads, and each drawing of the tab calls the function that this returned. The payload
 * passed to the tab feeds the notice and the two lower cards, but the form takes its values from
 * the shared settings state. That state has to hold the payload before the tab is drawn, or the
 * form shows its defaults beside real server facts.
 */
import { counted } from '../../../core/counting.ts'
import type { SuperAdminSettingsPayload } from '../../../src/backoffice/settings/payload.ts'
import type { SystemInfo } from '../../../src/backoffice/settings/systemInfo.ts'
import { badge } from '../../frame/lists/wording.ts'
import { fact, type Html, html, notice } from '../../kit/index.ts'
import { backupCard } from './backups.ts'
import { cardHead } from './cards.ts'
import { wholeFileNote } from './restore.ts'
import { settingsForm } from './settingsForm.ts'

/**
 * Lists without `usual` fall back to their first choice, so the order of choices matters: with
 * nothing stored, the form shows Africa/Cairo, YYYY-MM-DD and 24h. Moving another entry to the top
 * changes what an untouched form shows. Each `name` is also the key looked up in the stored group.
 */
const systemSettings = settingsForm({
  id: 'sa-system-form',
  path: 'system',
  member: 'system',
  lists: [
    {
      name: 'display_timezone',
      id: 'sa-sys-tz',
      label: 'المنطقة الزمنية للعرض (Display Timezone):',
      choices: [
        { id: 'Africa/Cairo', name: 'القاهرة — مصر (Africa/Cairo — GMT+2 / +3)' },
        { id: 'Asia/Riyadh', name: 'مكة المكرمة / الرياض — السعودية (Asia/Riyadh — GMT+3)' },
        { id: 'Asia/Dubai', name: 'دبي — الإمارات (Asia/Dubai — GMT+4)' },
        { id: 'Asia/Kuwait', name: 'الكويت (Asia/Kuwait — GMT+3)' },
        { id: 'UTC', name: 'التوقيت العالمي الموحد (UTC — GMT+0)' },
        { id: 'Europe/London', name: 'لندن — بريطانيا (Europe/London)' },
        { id: 'America/New_York', name: 'نيويورك — أمريكا (America/New_York)' },
      ],
    },
    {
      name: 'date_format',
      id: 'sa-sys-date-fmt',
      label: 'صيغة عرض التاريخ:',
      choices: [
        { id: 'YYYY-MM-DD', name: 'YYYY-MM-DD (2026-11-10 — المعياري الدولي)' },
        { id: 'DD/MM/YYYY', name: 'DD/MM/YYYY (10/11/2026 — اليوم/الشهر/السنة)' },
        { id: 'DD-MM-YYYY', name: 'DD-MM-YYYY (10-11-2026)' },
      ],
    },
    {
      name: 'time_format',
      id: 'sa-sys-time-fmt',
      label: 'صيغة عرض الوقت:',
      choices: [
        { id: '24h', name: 'نظام 24 ساعة (مثال: 14:30)' },
        { id: '12h', name: 'نظام 12 ساعة (مثال: 02:30 م)' },
      ],
    },
    {
      name: 'backup_retention_days',
      id: 'sa-sys-retention-days',
      label: 'مدة الاحتفاظ بالنسخ الاحتياطية:',
      choices: [
        { id: 7, name: '7 أيام' },
        { id: 14, name: '14 يوماً' },
        { id: 30, name: '30 يوماً (موصى به)' },
        { id: 60, name: '60 يوماً' },
        { id: 90, name: '90 يوماً' },
        { id: 180, name: '180 يوماً' },
        { id: 365, name: 'سنة كاملة (365 يوماً)' },
      ],
      usual: 30,
      // The stored value arrives here as text, hence `Number`. A stored 45 is not among the
      // choices and gets its wording from `counted`. A stored 0 never reaches this point, because
      // the form treats it as unset and uses 30.
      nameOf: (days) => counted(Number(days), 'يوم'),
    },
  ],
  boxes: [
    {
      name: 'auto_backup_enabled',
      id: 'sa-sys-auto-backup',
      label: 'تفعيل النسخ الاحتياطي التلقائي اليومي للنظام المركزي (عند منتصف الليل UTC)',
    },
  ],
  save: { id: 'sa-sys-save-btn', label: 'حفظ إعدادات النظام' },
  success: 'تم حفظ إعدادات النظام وتوقيت العرض بنجاح.',
  failure: 'فشل حفظ إعدادات النظام.',
})

/**
 * `healthCard` and `path` are constants defined further down. That works because they are read
 * when the tab is drawn, after the module has finished loading; drawing during the load would
 * throw.
 */
export const renderSystemTab = ({ system }: SuperAdminSettingsPayload): Html => html`
  ${notice(
    'info',
    'info',
    html`<strong>نطاق النسخ الاحتياطي للنظام المركزي وقواعد البيانات</strong>
      <p>تختص هذه الصفحة بإدارة النسخ الاحتياطي لقاعدة بيانات المنصة المركزية (سجل الشركات، المستخدمين المركزيين، وسجلات التدقيق العامة). <strong>ملاحظة هامة:</strong> ${wholeFileNote(system.db_path)}</p>`,
  )}
  <section class="card">
    ${cardHead(
      'settings',
      'المنطقة الزمنية وإعدادات النظام والنسخ الآلي',
      'تُخزن كافة التواريخ في قاعدة البيانات بصيغة UTC المعيارية، وتُعرض للمسؤول وفق التفضيلات المحددة أدناه دون المساس بالسجلات التاريخية.',
    )}
    ${systemSettings()}
  </section>
  <div class="settings-pair">${healthCard(system)}${backupCard(system)}</div>`

/** Shortened to one line. The whole path is in the tooltip. */
const path = (text: string): Html => html`<bdi class="one-line" dir="ltr" title="${text}">${text}</bdi>`

/**
 * `bdi` keeps the Latin texts from being reordered by the Arabic around them. The last badge shows
 * danger if the status contains exactly "(Disconnected)", with the capital and the parentheses,
 * and success for any other text, so the server's wording and this check have to change together.
 */
const healthCard = (system: SystemInfo): Html => html`<section class="card">
  ${cardHead('reports', 'المؤشرات الفنية وصحة الخادم')}
  <dl class="settings-facts">
    ${fact('إصدار المنظومة:', html`<bdi>VUVIDAZUR AZE v${system.app_version}</bdi>`)}
    ${fact('بيئة التشغيل:', html`<bdi dir="ltr">Node.js ${system.node_version} (${system.platform})</bdi>`)}
    ${fact('محرك قواعد البيانات:', html`<bdi dir="ltr">${system.db_engine}</bdi>`)}
    ${fact('مسار قاعدة البيانات الأساسية:', path(system.primary_db_path))}
    ${fact('حجم قاعدة البيانات الأساسية (النشطة):', html`<bdi>${system.primary_db_size}</bdi>`)}
    ${fact('مسار قاعدة العمليات المركزية:', path(system.central_db_path))}
    ${fact('حجم قاعدة العمليات المركزية:', html`<bdi>${system.central_db_size}</bdi>`)}
    ${fact('إجمالي مساحة قواعد بيانات المنصة:', html`<strong><bdi>${system.total_db_size}</bdi></strong>`)}
    ${fact('وقت تشغيل الخادم (Uptime):', system.uptime_formatted)}
    ${fact('حالة قاعدة العمليات المركزية:', badge(system.central_db_status, system.central_db_status.includes('(Disconnected)') ? 'danger' : 'success'))}
  </dl>
</section>`
