/** The tab that creates a backup at a place of the user's choice. */
import type { BackupCreationResult } from '../../../../src/backup/create.ts'
import { act, bridge, type Html, html, icon, showToast } from '../../../kit/index.ts'
import { runBusy } from './longWork.ts'
import { megabytes, pathText } from './paths.ts'
import { backupFolder, loadStatus } from './status.ts'
import { storageClient } from './storageClient.ts'

export const backupPane = (): Html => html`<section class="card">
  <header class="card-header"><h2 class="card-title">نسخة كاملة في ملف واحد</h2></header>
  <div class="card-body long-work">
    <p>يجمع الملف قاعدة البيانات ومرفقاتها كما هي في هذه اللحظة، ويستمر الجميع في العمل أثناء إنشائه.
      ${bridge()?.chooseBackupSavePath ? 'اختر مكاناً على قرص خارجي أو جهاز آخر، حتى تبقى النسخة إن تعطل هذا الجهاز.' : 'انسخه بعد إنشائه إلى قرص خارجي أو جهاز آخر. يُحفظ على جهاز الخادم في المجلد:'}</p>
    ${!bridge()?.chooseBackupSavePath && backupFolder()}
    <button type="button" class="btn btn-primary" id="btnCreateBackup" ${act('click', handleCreateLocalBackup)}
      >${icon('export')}إنشاء وحفظ النسخة الاحتياطية الآن</button>
    <div id="backupResultContainer" role="status" hidden></div>
  </div>
</section>`

export async function handleCreateLocalBackup(): Promise<void> {
  const box = document.getElementById('backupResultContainer')
  const button = document.getElementById('btnCreateBackup')
  if (!box || !(button instanceof HTMLButtonElement)) return
  box.hidden = true
  const chosen = await bridge()?.chooseBackupSavePath?.()
  if (chosen?.error) showToast(chosen.error, 'error')
  if (chosen && !chosen.filePath) return
  const made = await runBusy({
    button,
    busyLabel: 'جاري إنشاء النسخة الاحتياطية وفحص الاتساق...',
    box,
    work: () => storageClient.createBackup(chosen?.filePath),
    done: { toast: 'تم إنشاء وحفظ النسخة الاحتياطية بنجاح!', text: resultText },
    failed: { title: 'فشل إنشاء النسخة الاحتياطية:', reason: 'فشل إنشاء النسخة الاحتياطية.' },
  })
  if (made) void loadStatus()
}

const resultText = ({ filePath, sizeBytes, checksum, warning }: BackupCreationResult): Html => html`
  <strong>تم إنشاء النسخة الاحتياطية بنجاح!</strong>
  <p>المسار المحفوظ: ${pathText(filePath)}</p>
  <p>حجم الملف: <bdi>${megabytes(sizeBytes)}</bdi> ميجابايت</p>
  <p>رمز التحقق (SHA-256): ${pathText(`${checksum.slice(0, 16)}...`)}</p>
  <p>تم فحص اتساق قاعدة البيانات وسلامة كافة السجلات وقابليتها للاستعادة 100%.</p>
  ${warning && html`<p><strong>${warning}</strong></p>`}`
