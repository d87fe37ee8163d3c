/** Replaces the live database by a backup. */
import { isolateLeftToRight } from '../../../core/text.ts'
import type { KeptBackup } from '../../../src/backoffice/settings/latestBackup.ts'
import { base64Of } from '../../engines/export.ts'
import {
  type Answer,
  type Html,
  html,
  inputField,
  loadInDialog,
  notice,
  openForm,
  refused,
  selectField,
  selectOptions,
  showToast,
} from '../../kit/index.ts'
import { formatDate, passwordField, refreshScreen, saApi } from '../frame/index.ts'
import { _saSettingsState } from './state.ts'

/** Warns that the same file contains the books of the companies. */
export const wholeFileNote = (path: string): Html =>
  html`تستبدل الاستعادة الملف بأكمله في المسار <bdi class="path" dir="ltr">${path}</bdi> بالنسخة المختارة، بما في ذلك البيانات المحاسبية للمنشآت والشركات (القيود، الفواتير، المخزون، الإنتاج).`

const CONFIRMATION_WORD = 'استعادة'
/** The id of the element with the password field, which only backups of the first version need. */
const PASSWORD_FIELD = 'sa-restore-password'
/** The time that the server needs to open the restored database. */
const REOPEN_DELAY_MS = 1000

interface Fields {
  source: 'existing' | 'upload'
  filename?: string
  file: string
  password: string
  confirmation: string
}

const TITLE = 'استعادة قاعدة بيانات النظام المركزي'

export async function openRestoreBackupModal(): Promise<void> {
  const system = _saSettingsState.data?.system
  if (!system) return
  const backups = await loadInDialog<KeptBackup[]>(
    {
      heading: { title: TITLE, icon: 'import' },
      size: 'modal-md',
      wait: 'جاري قراءة مجلد النسخ...',
      failed: TITLE,
    },
    saApi('GET', 'settings/backups'),
  )
  if (!backups) return
  const restored = await openForm<Fields, unknown>({
    title: TITLE,
    icon: 'import',
    note: 'إعادة المنصة المركزية إلى حالة سابقة موثوقة مع حماية سلامة البيانات',
    size: 'modal-md',
    body: html`${warning(system.db_path)}${sources(backups)}
      <div id="${PASSWORD_FIELD}" hidden>${passwordField({
        id: 'password',
        label: 'كلمة مرور النسخة الاحتياطية:',
        placeholder: '',
      })}</div>
      ${inputField({
        id: 'confirmation',
        label: `لتأكيد العملية، يرجى كتابة كلمة "${CONFIRMATION_WORD}" أدناه:`,
        required: true,
        more: html`placeholder="اكتب: ${CONFIRMATION_WORD}" autocomplete="off"`,
      })}`,
    submit: {
      label: 'تأكيد وبدء الاستعادة',
      busy: 'جارٍ التحقق وأخذ لقطة الأمان والاستعادة...',
      danger: true,
    },
    onSubmit: (fields) =>
      fields.confirmation.trim() === CONFIRMATION_WORD
        ? restore(fields)
        : refused(`يرجى كتابة كلمة "${CONFIRMATION_WORD}" بدقة لتأكيد العملية.`),
  })
  if (!restored) return
  showToast(restored.message || 'تمت استعادة قاعدة بيانات المنصة بنجاح.', 'success')
  setTimeout(refreshScreen, REOPEN_DELAY_MS)
}

const warning = (path: string): Html =>
  notice(
    'danger',
    'warning',
    html`<strong>تنبيه بالغ الأهمية قبل الاستعادة:</strong>
      <ul>
        <li>ستستبدل عملية الاستعادة قاعدة بيانات المنصة المركزية بالكامل بالنسخة المختارة.</li>
        <li>سيقوم النظام تلقائياً بإنشاء لقطة أمان فورية (Safety Snapshot) قبل الاستبدال للتمكن من التراجع التلقائي في حال وجود أي خطأ أو عدم تطابق بنيوي.</li>
        <li>${wholeFileNote(path)}</li>
        <li>تعود بيانات كل المنشآت إلى يوم النسخة، أما المنشآت التي حُذفت بعده فتبقى محذوفة.</li>
      </ul>`,
  )

const sources = (backups: readonly KeptBackup[]): Html => html`<fieldset class="restore-source">
  <legend class="field-label">اختر مصدر النسخة الاحتياطية:</legend>
  <label class="check"><input type="radio" name="source" value="existing" checked><span>الاستعادة من نسخة احتياطية على الخادم
    ${backups.length === 0 && html`<small class="cell-note text-danger">لا توجد نسخة سابقة محفوظة على الخادم حالياً.</small>`}</span></label>
  ${backups.length > 0 && choice(backups)}
  <label class="check"><input type="radio" name="source" value="upload"><span>رفع ملف نسخة احتياطية من جهازك <bdi>(.qvlt / .bak)</bdi>
    <small class="cell-note">تحديد ملف نسخة احتياطية من جهاز الكمبيوتر وفحصه قبل الاستعادة</small></span></label>
  <div class="field" id="sa-restore-upload-container">
    <label class="field-label" for="sa-restore-file-input">حدد ملف النسخة الاحتياطية <bdi>(.qvlt / .bak)</bdi>:</label>
    <input type="file" class="input" id="sa-restore-file-input" name="file" accept=".qvlt,.bak">
  </div>
</fieldset>`

const choice = (backups: readonly KeptBackup[]): Html =>
  html`<div id="sa-restore-choice">${selectField({
    id: 'filename',
    label: 'النسخة، والأحدث أولاً:',
    options: selectOptions(
      backups.map(({ filename, sizeFormatted, timestamp }) => ({
        id: filename,
        name: `${formatDate(timestamp)} (${isolateLeftToRight(sizeFormatted)}) - ${isolateLeftToRight(filename)}`,
      })),
      { stored: backups[0]?.filename },
    ),
  })}</div>`

/** The server accepts requests of ten megabytes, of which Base64 takes a quarter. */
const MAX_UPLOAD_BYTES = 7_864_000

async function restore({ source, filename, password }: Fields): Promise<Answer<unknown>> {
  if (source === 'existing')
    return filename ? send({ filename, password }) : refused('لا توجد نسخة احتياطية محفوظة على الخادم.')

  const file = document.querySelector<HTMLInputElement>('#sa-restore-file-input')?.files?.[0]
  if (!file) return refused('يرجى اختيار ملف النسخة الاحتياطية المراد رفعه.')
  if (!/\.(qvlt|bak)$/.test(file.name))
    return refused('صيغة الملف غير مدعومة. يجب أن ينتهي بـ .qvlt أو .bak.')
  if (file.size > MAX_UPLOAD_BYTES)
    return refused(
      'حجم الملف أكبر مما يستقبله الخادم دفعة واحدة. انسخه إلى مجلد النسخ الاحتياطية على الخادم، ثم افتح هذه النافذة من جديد واختره من قائمة النسخ.',
    )
  const backupBase64 = await base64Of(file).catch(() => null)
  return backupBase64 === null
    ? refused('فشل في قراءة ملف النسخة الاحتياطية.')
    : send({ backupBase64, password })
}

async function send(backup: object): Promise<Answer<unknown>> {
  const answer = await saApi('POST', 'settings/restore', backup, {
    fallback: 'فشلت عملية استعادة النسخة الاحتياطية.',
  })
  const field = document.getElementById(PASSWORD_FIELD)
  if (field && !answer.ok && answer.code === 'PASSWORD_REQUIRED') field.hidden = false
  return answer
}
