/** Restores a backup over the live database, after checking the file and asking the user. */
import type { ValidBackup } from '../../../../src/backup/contents.ts'
import type { RestoreResult } from '../../../../src/backup/restore.ts'
import { signedInCompany } from '../../../engines/company.ts'
import {
  type ActEvent,
  type Answer,
  act,
  bidi,
  bridge,
  type Html,
  html,
  icon,
  latest,
  notice,
  readFields,
  showToast,
} from '../../../kit/index.ts'
import { handleLanLiveEvent } from '../../../shell/liveEvents.ts'
import { leaveWithoutAsking } from '../../../shell/typedInput.ts'
import { runBusy, show, withProgress } from './longWork.ts'
import { pathText } from './paths.ts'
import { confirmAction } from './question.ts'
import { backupFolder, knownPath } from './status.ts'
import { storageClient } from './storageClient.ts'
import { switchUnifiedDatabaseTab } from './tabs.ts'

/** The chosen file, its password if it has one, and the result of its validation. */
let _currentSelectedRestorePath: string | null = null
let _currentRestorePassword = ''
let _currentRestoreValidation: ValidBackup | null = null

const byId = <Kind extends HTMLElement>(id: string) => document.getElementById(id) as Kind | null
const restoreButton = () => byId<HTMLButtonElement>('btnRestoreBackup')

/** Resets the choice, because the screen is drawn without one. */
export function restorePane(): Html {
  _currentSelectedRestorePath = null
  _currentRestoreValidation = null
  return html`<section class="card">
    <header class="card-header"><h2 class="card-title">استعادة البيانات من نسخة احتياطية</h2></header>
    <div class="card-body long-work">
      <p>تعود بيانات جميع الشركات على هذا الخادم إلى ما كانت عليه وقت النسخة. أما المستخدمون وكلمات مرورهم وصلاحياتهم فتبقى كما هي الآن، ويسجّل كل منهم الدخول من جديد.</p>
      ${!bridge()?.chooseBackupOpenPath && html`<p>يقرأ الخادم الملف من جهازه، فانسخه إليه أولاً ثم اختره. مجلد النسخ الاحتياطية هناك:</p>${backupFolder()}`}
      <div class="chosen-file">
        <button type="button" class="btn" ${act('click', handleSelectRestoreFile)}>${icon('folder')}اختيار ملف النسخة</button>
        <div id="restoreFilePathDisplay" data-empty>لم يتم اختيار ملف بعد</div>
        <input type="file" id="restoreFileWebInput" accept=".qvlt,.db,.bak" hidden ${act('change', handleWebFileSelected)}>
      </div>
      ${!bridge()?.chooseBackupOpenPath && PATH_FORM}
      <div id="restoreValidationCard" role="status" hidden></div>
      <button type="button" class="btn btn-danger" id="btnRestoreBackup" disabled ${act('click', confirmAndExecuteRestore)}
        >${icon('import')}استعادة البيانات الآن</button>
      <div id="restoreResultContainer" role="status" hidden></div>
    </div>
  </section>`
}

/** A browser reveals only the name of a chosen file, so its full path can be typed instead. */
const PATH_FORM = html`<form class="chosen-file" data-trial ${act('submit', checkTypedPath)}>
  <input type="text" class="input code" autocomplete="off" name="path" dir="ltr" required
    aria-label="المسار الكامل لملف النسخة على جهاز الخادم" placeholder="أو المسار الكامل للملف هناك، مثل: E:\\QORVELIUM_Backup.qvlt">
  <button type="submit" class="btn">فحص هذا الملف</button>
</form>`

async function checkTypedPath({ currentTarget }: ActEvent<'submit'>): Promise<void> {
  await choosePath(readFields<{ path: string }>(currentTarget).path)
}

export async function handleSelectRestoreFile(): Promise<void> {
  const choose = bridge()?.chooseBackupOpenPath
  if (!choose) {
    byId('restoreFileWebInput')?.click()
    return
  }
  try {
    const { filePath, canceled, error } = await choose()
    if (error) throw new Error(error)
    if (filePath && !canceled) await choosePath(filePath)
  } catch (error) {
    showToast(`خطأ أثناء اختيار الملف: ${(error as Error).message}`, 'error')
  }
}

export async function handleWebFileSelected({ target }: Pick<ActEvent<'change'>, 'target'>): Promise<void> {
  const input = target as HTMLInputElement
  const name = input.files?.[0]?.name
  // Lets the user choose the same file again after replacing it.
  input.value = ''
  if (name) await choosePath(knownPath(name))
}

export async function restoreSpecificBackup(filePath: string): Promise<void> {
  switchUnifiedDatabaseTab('restore')
  await choosePath(filePath)
}

async function choosePath(filePath: string): Promise<void> {
  const display = byId('restoreFilePathDisplay')
  if (!display) return
  _currentSelectedRestorePath = filePath
  show(display, pathText(filePath))
  delete display.dataset.empty
  await validateSelectedRestoreFile(filePath)
}

/** Validates the file and enables the restore. Ignores the result if another file has been chosen meanwhile. */
export async function validateSelectedRestoreFile(filePath: string, password = ''): Promise<void> {
  const card = byId('restoreValidationCard')
  if (!card) return
  const isLatest = latest(card)
  _currentRestoreValidation = null
  _currentRestorePassword = password
  allowRestore()
  const text = 'جاري فحص بنية النسخة الاحتياطية والتحقق من سلامة البيانات...'
  const answer = await withProgress(card, text, () => storageClient.validate(filePath, password))
  if (!isLatest() || filePath !== _currentSelectedRestorePath) return
  if (answer.ok) _currentRestoreValidation = answer.data
  show(card, validationCard(answer))
  allowRestore()
}

function allowRestore(): void {
  const button = restoreButton()
  // During a restore, `runBusy` controls the button.
  if (button && !button.ariaBusy) button.disabled = !_currentRestoreValidation
}

function validationCard(answer: Answer<ValidBackup>): Html {
  if (!answer.ok) {
    const isRead = answer.status === 400
    const title = isRead ? 'النسخة الاحتياطية غير صالحة للاستعادة:' : 'تعذر التحقق من النسخة الاحتياطية:'
    const reason = answer.message || 'الملف تالف أو غير متوافق.'
    if (answer.code === 'PASSWORD_REQUIRED') return notice('warning', 'lock', passwordForm(reason))
    return notice('danger', 'warning', html`<strong>${title}</strong><p>${bidi(reason)}</p>`)
  }
  const { companyName, accountsCount = 0, journalsCount = 0, invoicesCount = 0 } = answer.data
  return notice(
    'success',
    'check',
    html`<strong>النسخة الاحتياطية صالحة وجاهزة للاستعادة</strong>
      <p>المنشأة: ${companyName || 'شركة غير محددة'}</p>
      <p>${bidi(`الحسابات المحاسبية: ${accountsCount} حساب | القيود: ${journalsCount} | الفواتير: ${invoicesCount}`)}</p>
      <p>تم فحص تكامل الجداول (PRAGMA integrity_check) بنجاح تام.</p>`,
  )
}

const passwordForm = (
  reason: string,
): Html => html`<strong>النسخة الاحتياطية محمية بكلمة مرور</strong><p>${bidi(reason)}</p>
  <p>لا يمكن فتحها دون كلمة مرورها. إن نسيتها فاختر نسخة أخرى.</p>
  <form class="toolbar-box" ${act('submit', openWithPassword)}>
    <input type="password" class="input" name="password" aria-label="كلمة مرور النسخة" placeholder="كلمة مرور النسخة" autocomplete="off" required>
    <button type="submit" class="btn btn-primary">فتح النسخة</button>
  </form>`

async function openWithPassword({ currentTarget }: ActEvent<'submit'>): Promise<void> {
  const { password } = readFields<{ password: string }>(currentTarget)
  if (_currentSelectedRestorePath) await validateSelectedRestoreFile(_currentSelectedRestorePath, password)
}

export async function confirmAndExecuteRestore(): Promise<void> {
  const button = restoreButton()
  const box = byId('restoreResultContainer')
  const filePath = _currentSelectedRestorePath
  if (!_currentRestoreValidation || !filePath || !button || !box) {
    showToast('يرجى اختيار ملف نسخة احتياطية صالح أولاً.', 'warning')
    return
  }
  const companyName = _currentRestoreValidation.companyName || 'الشركة المسجلة'
  const { isForeign = false } = _currentRestoreValidation
  if (!(await confirmAction(restoreQuestion(filePath, companyName, isForeign)))) return
  const restored = await runBusy({
    button,
    busyLabel: 'جاري أخذ نسخة احترازية وتطبيق الاستعادة...',
    box,
    work: () => storageClient.restore(filePath, _currentRestorePassword),
    done: {
      toast: 'تمت استعادة البيانات بنجاح والتحقق من سلامة كافة القيود والحسابات!',
      text: (result) => resultText({ ...result, companyName: result.companyName || companyName }),
    },
    failed: {
      title: 'فشلت استعادة البيانات:',
      reason: 'فشلت عملية الاستعادة.',
      reassurance: 'تم الحفاظ على قاعدة البيانات السابقة دون أي تلف.',
    },
  })
  // The event stream may have broken during the restore, so its event is handled here too: the page must not go on with
  // the old data.
  if (restored) handleLanLiveEvent({ type: 'RECORD_MUTATED', module: 'system', action: 'DATABASE_RESTORED' })
  allowRestore()
}

const restoreQuestion = (filePath: string, companyName: string, isForeign: boolean) => ({
  title: 'تحذير أمان هام:',
  icon: 'warning' as const,
  text: 'أنت على وشك استعادة قاعدة البيانات من النسخة الاحتياطية:',
  more: html`<p>${pathText(`"${filePath}"`)}</p>
    <p>هذا الإجراء سيقوم باستبدال قاعدة البيانات الحالية ببيانات المنشأة (<bdi>${companyName}</bdi>).</p>
    ${isForeign && notice('danger', 'warning', html`هذه نسخة منشأة أخرى، وستحل محل بيانات منشأتك "${bidi(signedInCompany().name ?? '')}". إن أردت العمل بالمنشأة الأخرى مع بقاء هذه، فافتح مجلدها من معالج الإعداد. بعد الاستعادة يدخل مستخدمو المنشأة الأخرى وحدهم، ببريدها وبكلمات مرورهم وقت النسخة. من نسي كلمته يجد الحل في "نسيت كلمة المرور؟" بصفحة الدخول.`)}
    ${notice('info', 'shield', html`حماية تلقائية: سيقوم النظام تلقائياً بإنشاء نسخة احتياطية احترازية كاملة من قاعدة البيانات الحالية قبل البدء للرجوع إليها فوراً في حال حدوث أي خطأ.`)}
    <p><strong>هل أنت متأكد من رغبتك في المتابعة وتطبيق الاستعادة الآن؟</strong></p>`,
  label: 'متابعة وتطبيق الاستعادة',
})

const resultText = ({ companyName, accountsCount = 0, safetyBackupPath }: RestoreResult): Html => html`
  <strong>تمت استعادة قاعدة البيانات بنجاح تام!</strong>
  <p>المنشأة المستعادة: ${companyName}</p>
  <p>الحسابات المحاسبية: <bdi>${accountsCount}</bdi> حساب نشط</p>
  <p>تم حفظ نسخة أمان احترازية تلقائياً في: ${safetyBackupPath ? pathText(safetyBackupPath) : 'مجلد النسخ الاحتياطية'}</p>
  ${reloadButton('تحديث وتطبيق البيانات الآن')}`

export const reloadButton = (label: string): Html =>
  html`<button type="button" class="btn btn-primary" ${act('click', reload)}>${icon('refresh')}${label}</button>`

const reload = () => leaveWithoutAsking(() => location.reload())
