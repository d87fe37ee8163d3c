/** The tab that shows the location, the state and the backups of the database. */
import { counted } from '../../../../core/counting.ts'
import type { BackupEntry, StorageDetails } from '../../../../src/db/storageReport.ts'
import { formatMovementDateTime } from '../../../engines/index.ts'
import { badge, figureCard } from '../../../frame/index.ts'
import {
  type Answer,
  act,
  bidi,
  callOnClick,
  type Failure,
  failureCard,
  type Html,
  html,
  icon,
  latest,
  render,
  statusCard,
} from '../../../kit/index.ts'
import { copyButton, openButton, pathText } from './paths.ts'
import { storageClient } from './storageClient.ts'

let backups: readonly BackupEntry[] = []

/** The full path of a backup, given the file name that the browser reveals. Unknown names are returned as they are. */
export const knownPath = (fileName: string): string =>
  backups.find((backup) => backup.fileName === fileName)?.filePath ?? fileName

const BACKUP_FOLDER = 'backup-folder'
const INTEGRITY_ID = 'database-soundness'

/** The last result of the integrity check, shown until the next one. */
let integrityBadge: Html | undefined

/** A placeholder that `loadStatus` fills with the path of the backup folder. */
export const backupFolder = (): Html => html`<p class="${BACKUP_FOLDER}">...</p>`

export const LOADING = statusCard({
  state: 'loading',
  title: 'جاري فحص حالة قاعدة البيانات وقراءة القياسات التشغيلية...',
})

/**
 * The first time, shows everything but the integrity check, which reads the whole file. Later refreshes replace
 * everything at once.
 */
export async function loadStatus(): Promise<void> {
  const pane = document.getElementById('db-pane-status')
  if (!pane) return
  const isLatest = latest(pane, pane, true)
  const isRefresh = integrityBadge && document.getElementById(INTEGRITY_ID)
  if (!isRefresh) {
    const answer = await storageClient.report()
    if (!isLatest()) return
    draw(pane, answer)
    if (!answer.ok) return
  }
  const checked = await storageClient.checkedReport()
  if (!isLatest()) return
  if (checked.ok) integrityBadge = integrityText(checked.data.database.integrityStatus)
  const place = document.getElementById(INTEGRITY_ID)
  if (checked.ok || isRefresh) draw(pane, checked)
  else if (place) render(place, integrityBadge ?? badge('تعذر الفحص', 'warning'))
}

function draw(pane: HTMLElement, answer: Answer<StorageDetails>): void {
  if (answer.ok) {
    backups = answer.data.backup.backupsList
    render(pane, statusView(answer.data))
    for (const place of document.querySelectorAll(`.${BACKUP_FOLDER}`))
      render(place, pathText(answer.data.backup.folder))
    return
  }
  // Without the right to see the status, the user may use none of the tabs.
  const place = answer.status === 403 ? pane.parentElement : pane
  if (place) render(place, storageFailure(answer, act('click', loadStatus)))
}

/**
 * The administrators of all companies on this server have the screen in their menu, but only those of the company that
 * owns the server may use it. Trying again would not help the others.
 */
export const storageFailure = (answer: Failure, retry: Html): Html =>
  answer.status === 403
    ? statusCard({
        state: 'refused',
        title: 'لا تُدار قاعدة البيانات من منشأتك',
        text: 'يضم هذا الخادم بيانات أكثر من منشأة، ويدير قاعدة بياناته مدير المنشأة المالكة له. اطلب منه النسخ الاحتياطي أو الاستعادة.',
      })
    : failureCard(answer, retry)

const statusView = ({
  dataPath,
  database,
  diskSpace,
  backup,
  subdirectories,
  lastMigration,
}: StorageDetails): Html =>
  html`<div class="screen-part">
    <div class="figures">
      ${figureCard('قاعدة البيانات', database.sizeFormatted, html`<span id="${INTEGRITY_ID}">${integrityBadge ?? badge('جارٍ الفحص...')}</span>`)}
      ${figureCard('آخر نسخة احتياطية', backup.lastBackup ? formatMovementDateTime(backup.lastBackup.createdAt).slice(0, 16) : 'لا توجد', bidi(`${backup.totalBackups} نسخة متوفرة`))}
      ${diskSpace && figureCard('المساحة الحرة على القرص', `${diskSpace.freeGB} GB`, bidi(`من إجمالي ${diskSpace.totalGB} جيجابايت`))}
    </div>
    <section class="card">
      <header class="card-header"><h2 class="card-title">موقع البيانات على جهاز الخادم</h2></header>
      <dl class="places">
        ${pathRow('مجلد البيانات', dataPath, openButton(dataPath))}
        ${pathRow('ملف قاعدة البيانات', database.path)}
        ${pathRow('مجلد النسخ الاحتياطية', backup.folder, openButton(backup.folder))}
        ${lastMigration && html`<div><dt>آخر عملية نقل</dt><dd>${pathText(lastMigration.fromPath)}</dd><dd><bdi>${formatMovementDateTime(lastMigration.migratedAt)}</bdi></dd></div>`}
      </dl>
      <ul class="folders">${Object.entries(subdirectories).map(([name, { exists, filesCount }]) => {
        // Backups may lie in several folders, next to other files.
        const count = name === 'backups' ? backup.totalBackups : filesCount
        return html`<li>${icon('folder')}<b>${FOLDERS[name] ?? name}</b> ${exists || count > 0 ? bidi(counted(count, 'ملف')) : 'غير موجود'}</li>`
      })}</ul>
    </section>
    <section class="card">
      <header class="card-header"><h2 class="card-title">النسخ الاحتياطية المتوفرة</h2></header>
      ${backup.backupsList.length > 0 ? backupTable(backup.backupsList) : NO_BACKUPS}
    </section>
  </div>`

export const FOLDERS: Readonly<Record<string, string>> = {
  database: 'قاعدة البيانات',
  backups: 'النسخ الاحتياطية',
  attachments: 'مرفقات الفواتير',
  documents: 'التقارير المصدرة',
  logs: 'سجلات الأمان',
}

const integrityText = (integrity: string): Html =>
  integrity === 'ok'
    ? badge('سليمة ومتصلة', 'success')
    : html`${badge('تحتاج إلى فحص', 'danger')} <bdi>${integrity}</bdi>`

const pathRow = (label: string, path: string, more?: Html): Html =>
  html`<div><dt>${label}</dt><dd>${pathText(path)}</dd><dd class="toolbar">${copyButton(path)}${more}</dd></div>`

const NO_BACKUPS = statusCard({
  state: 'empty',
  title: 'لا توجد نسخة احتياطية بعد',
  text: 'أنشئ أول نسخة من تبويب النسخ الاحتياطي، واحفظها على قرص آخر.',
})

const backupTable = (
  backups: readonly BackupEntry[],
): Html => html`<div class="table-wrap"><table class="table">
  <thead><tr><th>الملف</th><th>التاريخ</th><th>الحجم</th><th><span class="unseen">الإجراءات</span></th></tr></thead>
  <tbody>${backups.map(
    ({ fileName, filePath, createdAt, sizeFormatted }) => html`<tr>
      <td>${pathText(fileName)}</td>
      <td class="num">${formatMovementDateTime(createdAt)}</td>
      <td class="num">${sizeFormatted}</td>
      <td class="table-actions"><button type="button" class="btn btn-sm" ${callOnClick('restoreSpecificBackup', filePath)}>${icon('import')}استعادة</button></td>
    </tr>`,
  )}</tbody></table></div>`
