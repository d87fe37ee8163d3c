/** Shows the data folder, and moves it, on pages that have not loaded the database screen. */
import type { StorageDetails } from '../../../../src/db/storageReport.ts'
import { formatMovementDateTime } from '../../../engines/index.ts'
import { badge, figureCard } from '../../../frame/index.ts'
import {
  act,
  bidi,
  cancelButton,
  closeModal,
  type Html,
  html,
  icon,
  loadingCard,
  modalHeader,
  openModal,
  render,
  runWithBusyButton,
} from '../../../kit/index.ts'
import { currentView } from '../../../shell/router.ts'
import type { Renderer } from '../../../shell/screens.ts'
import { runBusy } from './longWork.ts'
import { megabytes, messageBox, openButton, pathText, pickFolder } from './paths.ts'
import { SAFETY_STEPS, targetField, targetIn } from './relocation.ts'
import { FOLDERS, storageFailure } from './status.ts'
import { storageClient } from './storageClient.ts'

export async function renderDataLocation(view: HTMLElement): Promise<void> {
  const { renderUnifiedDatabaseManagementView: wholeScreen } = globalThis as {
    renderUnifiedDatabaseManagementView?: Renderer
  }
  if (wholeScreen) {
    await wholeScreen(view, 'migration')
    return
  }
  render(view, loadingCard('جاري قراءة إعدادات وموقع تخزين البيانات...'))
  const answer = await storageClient.report()
  render(view, answer.ok ? locationView(answer.data) : storageFailure(answer, act('click', redraw)))
}

async function redraw(): Promise<void> {
  const view = currentView()
  if (view) await renderDataLocation(view)
}

const locationView = (details: StorageDetails): Html => html`<div class="screen">
  <header class="screen-header">
    <h2 class="screen-title">لوحة الحالة التشغيلية وموقع تخزين البيانات المحلية</h2>
    ${badge('معمارية محلية خاصة 100% (On-Premises)', 'success')}
    <p class="text-soft">قاعدة البيانات ومجلدات المستندات والنسخ الاحتياطية</p>
  </header>
  <section class="card"><div class="card-body long-work">
    <p class="text-soft">المسار النشط المعتمد للبيانات على هذا الجهاز:</p>
    ${pathText(details.dataPath)}
    <div class="toolbar">
      ${openButton(details.dataPath, 'فتح المجلد في ويندوز')}
      <button type="button" class="btn btn-sm" id="btn-manual-backup" ${act('click', triggerManualBackup)}>${icon('export')}أخذ نسخة احتياطية محلية الآن</button>
    </div>
  </div></section>
  <div class="figures">${figures(details)}</div>
  <section class="card">
    <header class="card-header"><h3 class="card-title">هيكل المجلدات الفرعية المحمية:</h3></header>
    <ul class="folders">${Object.entries(FOLDERS).map(([name, caption]) => html`<li>${icon('folder')}<b>${name === 'backups' ? pathText(details.backup.folder) : name}</b> ${caption}</li>`)}</ul>
  </section>
  <section class="card">
    <header class="card-header"><h3 class="card-title">أداة نقل موقع التخزين الآمن (Safe Storage Migration Tool)</h3></header>
    <div class="card-body long-work">
      <p>هل ترغب في نقل بيانات الشركة إلى قرص تخزين آخر (مثل قرص D: أو SSD خارجي)؟ تتيح لك هذه الأداة نقل كامل الملفات مع أخذ نسخة احتياطية فورية مسبقة، ومطابقة البصمة الرقمية SHA-256 Checksum بنسبة 100% دون أي خطر لفقد البيانات.</p>
      <button type="button" class="btn btn-primary" ${act('click', openMigrateLocationModal, details.dataPath)}>${icon('folder')}بدء معالج نقل موقع التخزين بأمان</button>
      ${lastMove(details)}
    </div>
  </section>
</div>`

function figures({ database, server, backup: { lastBackup, totalBackups } }: StorageDetails): Html[] {
  const isOnline = navigator.onLine
  return [
    figureCard(
      'حالة قاعدة البيانات',
      database.sizeFormatted || '0 MB',
      html`${badge('متصلة ونشطة', 'success')} SQLite (WAL)`,
    ),
    figureCard(
      'حالة الخادم المحلي',
      `${server.host}:${server.port}`,
      html`${badge('يعمل محلياً', 'success')} محرك معزول عن الوصول الخارجي`,
    ),
    figureCard(
      'آخر نسخة احتياطية محلية',
      lastBackup ? formatMovementDateTime(lastBackup.createdAt).slice(0, 16) : 'لا توجد نسخة سابقة',
      html`${badge(`${totalBackups} نسخة متوفرة`)} ${lastBackup && html`الحجم: <bdi>${lastBackup.sizeFormatted}</bdi>`}`,
    ),
    figureCard(
      'الاتصال بالإنترنت',
      isOnline ? 'التحديثات متاحة' : 'يعمل بنمط Offline محلي',
      html`${isOnline ? badge('متصل', 'success') : badge('غير متصل', 'warning')} لا يؤثر على تشغيل النظام`,
    ),
    figureCard(
      'عزل وخصوصية البيانات',
      'Zero Cloud DB',
      html`${badge('محلي 100%', 'success')} البيانات محفوظة على جهازك فقط`,
    ),
  ]
}

const lastMove = ({ lastMigration: last }: StorageDetails) =>
  last &&
  html`<p class="text-soft">آخر عملية نقل موثقة: تم النقل بنجاح بتاريخ <bdi>${formatMovementDateTime(last.migratedAt)}</bdi> من المسار ${pathText(last.fromPath)} ببصمة تحقق معتمدة.</p>`

export async function triggerManualBackup(): Promise<void> {
  const button = document.getElementById('btn-manual-backup')
  if (!(button instanceof HTMLButtonElement)) return
  const answer = await runWithBusyButton(button, 'جاري أخذ النسخة...', storageClient.backupNow)
  if (!answer) return
  if (!answer.ok) return messageBox('فشل إنشاء النسخة الاحتياطية.', html`<p>${bidi(answer.message)}</p>`)
  const { fileName, sizeBytes } = answer.data
  await messageBox(
    'تم إنشاء النسخة الاحتياطية المحلية بنجاح!',
    html`<p>الملف: ${pathText(fileName)}</p><p>الحجم: <bdi>${megabytes(sizeBytes)} MB</bdi></p>`,
  )
  await redraw()
}

const FIELD = 'target-migration-path'

export function openMigrateLocationModal(currentPath: string): void {
  const proposed = currentPath.startsWith('C') ? 'D:\\QORVELIUM Data' : 'C:\\QORVELIUM Data'
  void openModal(
    html`${modalHeader({ title: 'معالج نقل موقع تخزين البيانات بأمان', icon: 'folder' })}
      <div class="modal-body">
        ${SAFETY_STEPS}
        ${targetField(FIELD, pickFolderForMigration, proposed)}
        <div id="migration-status-box" role="status" hidden></div>
      </div>
      <footer class="modal-footer">${cancelButton()}
        <button type="button" class="btn btn-primary" id="btn-execute-migration" ${act('click', executeStorageMigration)}>بدء النقل والتحقق الآمن</button>
      </footer>`,
    'modal-md',
  )
}

const input = () => document.getElementById(FIELD) as HTMLInputElement | null

export async function pickFolderForMigration(): Promise<void> {
  const field = input()
  if (field) await pickFolder(field)
}

const RESULT_SHOWN_MS = 2000

export async function executeStorageMigration(): Promise<void> {
  const button = document.getElementById('btn-execute-migration')
  const box = document.getElementById('migration-status-box')
  const target = targetIn(input())
  if (!target || !box || !(button instanceof HTMLButtonElement)) return
  const moved = await runBusy({
    button,
    busyLabel: 'جاري النقل والتحقق من البصمة الرقمية...',
    box,
    meanwhile: 'جاري إنشاء لقطة الأمان الاحتياطية ونسخ الملفات والتحقق من التشفير... يرجى الانتظار.',
    work: () => storageClient.migrate(target),
    done: {
      toast: 'تم نقل موقع تخزين البيانات بنجاح تام!',
      text: ({ newPath, verifiedChecksum }) => html`<strong>تم النقل والتحقق بنجاح!</strong>
        <p>تم تحويل المسار النشط إلى: ${pathText(newPath)}</p>
        <p>بصمة التحقق الموثقة: ${pathText(`${verifiedChecksum?.slice(0, 16) ?? ''}...`)}</p>`,
    },
    failed: { title: 'فشلت العملية:', reason: 'فشلت عملية النقل.' },
  })
  if (!moved) {
    button.replaceChildren('إعادة المحاولة')
    return
  }
  button.disabled = true
  setTimeout(() => {
    if (!box.isConnected) return
    closeModal(true)
    void redraw()
  }, RESULT_SHOWN_MS)
}
