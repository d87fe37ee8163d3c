/** The card with the newest backup of the installation, and what can be done with it. */
import type { LatestBackupInfo } from '../../../src/backoffice/settings/latestBackup.ts'
import type { SystemInfo } from '../../../src/backoffice/settings/systemInfo.ts'
import { downloadFile } from '../../engines/export.ts'
import { badge } from '../../frame/lists/wording.ts'
import {
  type ActEvent,
  act,
  copyText,
  fact,
  type Html,
  html,
  icon,
  showToast,
  submitWithButton,
} from '../../kit/index.ts'
import { formatDate, getSaHeaders, refreshScreen, saApi } from '../frame/index.ts'
import { cardHead } from './cards.ts'
import { openRestoreBackupModal } from './restore.ts'

/**
 * Copes with an installation that has no backup yet: a text replaces the details, the download
 * button is disabled and its file name is empty. Creating and restoring stay available in that
 * case.
 */
export function backupCard({ auto_backup_enabled, backup_retention_days, last_backup }: SystemInfo): Html {
  const state = auto_backup_enabled ? badge('مفعل يومياً', 'success') : badge('معطل', 'danger')
  return html`<section class="card">
    ${cardHead('database', 'النسخ الاحتياطي للنظام المركزي', undefined, state)}
    <div class="card-body settings-form">
      <p>يتم إنشاء نسخة احتياطية ذرية يومياً عند منتصف الليل مع الاحتفاظ بالنسخ لـ <strong>${backup_retention_days} يوماً</strong>.</p>
      ${last_backup ? latestBackup(last_backup) : html`<p class="text-soft">لم يتم العثور على سجل نسخ احتياطي حديث.</p>`}
      <button type="button" class="btn btn-primary" id="sa-manual-backup-btn" ${act('click', triggerImmediateBackup)}>${icon('plus')}إنشاء نسخة احتياطية فورية الآن</button>
      <div class="backup-acts">
        <button type="button" class="btn" ${!last_backup && html`disabled`} ${act('click', downloadLatestBackup, last_backup?.filename ?? '')}>${icon('export')}تنزيل النسخة</button>
        <button type="button" class="btn text-danger" ${act('click', openRestoreBackupModal)}>${icon('import')}استعادة نسخة</button>
      </div>
    </div>
  </section>`
}

/**
 * Characters of the checksum that are visible in the card. The tooltip and the copy button keep
 * the full value, as the shortened one cannot be used for a comparison.
 */
const SHOWN_DIGITS = 16

function latestBackup(backup: LatestBackupInfo): Html {
  // The status is free text that is searched for `(Verified)`, with exactly these capitals and
  // brackets. Any other wording gets the warning tone. Without a checksum its whole row is left
  // out.
  const { status, filename, filePath, checksum } = backup
  return html`<div class="backup-latest">
    <p class="strong">آخر نسخة احتياطية تم فحصها: ${badge(status, status.includes('(Verified)') ? 'success' : 'warning')}</p>
    <p><bdi dir="ltr">${filename}</bdi></p>
    <dl class="settings-facts">
      ${fact('الحجم:', html`<strong><bdi>${backup.sizeFormatted}</bdi></strong>`)}
      ${fact('التاريخ:', html`<strong>${formatDate(backup.timestamp)}</strong>`)}
      ${fact('المسار:', html`<bdi class="one-line" dir="ltr" title="${filePath}">${filePath}</bdi>`)}
      ${
        checksum &&
        fact(
          'SHA-256:',
          html`<bdi dir="ltr" title="SHA-256: ${checksum}">${checksum.slice(0, SHOWN_DIGITS)}...</bdi>
            <button type="button" class="btn btn-sm btn-quiet" ${act('click', copyChecksumToClipboard, checksum)}>${icon('copy')}نسخ البصمة</button>`,
        )
      }
    </dl>
  </div>`
}

async function copyChecksumToClipboard(checksum: string): Promise<void> {
  if (await copyText(checksum)) showToast('تم نسخ بصمة التحقق (SHA-256) إلى الحافظة', 'success')
  else showToast('تعذر النسخ إلى الحافظة.', 'warning')
}

/**
 * Hands the clicked button to `submitWithButton` together with the text for the waiting time, and
 * then deals with three outcomes: no answer, a refusal and a success.
 */
async function triggerImmediateBackup({ currentTarget }: ActEvent<'click'>): Promise<void> {
  const answer = await submitWithButton(
    currentTarget as HTMLButtonElement,
    'جارٍ إنشاء النسخة الاحتياطية والتحقق منها...',
    () => saApi('POST', 'settings/backup', undefined, { fallback: 'فشل إنشاء النسخة الاحتياطية.' }),
  )
  // No answer ends the action without a message, whereas a refusal shows the reason it carries.
  if (!answer) return
  if (!answer.ok) return showToast(answer.message, 'error')
  showToast('تم إنشاء النسخة الاحتياطية والتحقق من سلامتها بنجاح.', 'success')
  // Loads the settings again, so that the card can show the backup just made.
  await refreshScreen()
}

/**
 * Fetches the file by script because the request has to carry the headers from `getSaHeaders`,
 * which a plain link could not send. The whole file is read into a blob before it is saved.
 */
async function downloadLatestBackup(filename: string): Promise<void> {
  showToast('جارٍ تحضير وتنزيل ملف النسخة الاحتياطية...', 'info')
  // The name is encoded for the path only: `a b.zip` becomes `a%20b.zip` in the request, while the
  // saved file and the message keep the original.
  const path = `/api/superadmin/settings/backup/download/${encodeURIComponent(filename)}`
  try {
    const answer = await fetch(path, { headers: getSaHeaders() })
    // `fetch` does not reject on an HTTP error status, so a refusal must be caught here. Otherwise
    // the body of the error would be saved as if it were the backup.
    if (!answer.ok) return showToast(await reasonOf(answer), 'error')
    downloadFile(await answer.blob(), filename)
    showToast(`تم تنزيل النسخة الاحتياطية "${filename}" بنجاح.`, 'success')
  } catch {
    // Reached when the connection breaks, also halfway through the body, or when saving the file
    // throws.
    showToast(FAILED, 'error')
  }
}

const FAILED = 'فشل تنزيل ملف النسخة الاحتياطية.'

/**
 * Prefers the server's own message. A body that is not JSON makes `json()` reject, which becomes
 * null here, and then, as with an empty message, the general text is used.
 */
async function reasonOf(answer: Response): Promise<string> {
  const refusal = await answer.json().catch(() => null)
  return refusal?.message || FAILED
}
