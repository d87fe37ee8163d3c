/** The page at /first-run: five steps from an empty installation to a company and its administrator. */
import { isMailAddress, isolateLeftToRight } from '../../core/text.ts'
import type { DesktopSession } from '../../src/access/desktopSignIn.ts'
import type {
  FirstRunRequest,
  FirstRunResult,
  ResumeRequest,
  ResumeResult,
  SetupOffer,
  ValidDirectory,
} from '../../src/setup/types.ts'
import {
  bidi,
  bridge,
  callApi,
  type Failure,
  html,
  render,
  SESSION_END,
  saveSession,
  submitWithButton,
} from '../kit/index.ts'
import { hideAlert, showAlert } from './parts/alert.ts'
import { APPLICATION, openApplicationIfSignedIn } from './parts/entrance.ts'
import { bindClicks, byId, readValues, reasonOf, withoutStep } from './parts/forms.ts'
import { rememberIdentity } from './parts/identity.ts'
import { type Credentials, sendOrSignIn } from './parts/lostAnswer.ts'
import { drawTitleBar } from './parts/titleBar.ts'
import { type Check, startWizard } from './parts/wizard.ts'

const START = 'بدء استخدام VUVIDAZUR AZE'
const LEAVE_DELAY_MS = 500
const FOLDER_STEP = 3

const CHECKS: Record<number, readonly Check[]> = {
  2: [
    { name: 'nameAr', message: 'يرجى إدخال اسم الشركة باللغة العربية للمتابعة.' },
    {
      name: 'email',
      isValid: isMailAddress,
      message: 'يرجى إدخال بريد إلكتروني صالح للمنشأة (مثال: info@company.com).',
    },
  ],
  [FOLDER_STEP]: [
    { name: 'dataPath', message: 'يرجى تحديد مسار مجلد تخزين البيانات.' },
    {
      name: 'dataPath',
      isValid: (path) => !/program files/i.test(path),
      message:
        'تنبيه: لا يمكن تخزين بيانات الأعمال داخل مجلد Program Files. اختر مجلداً مستقلاً كـ D:\\QORVELIUM Data أو C:\\QORVELIUM Data.',
    },
  ],
  4: [
    { name: 'fullName', message: 'يرجى إدخال اسم المسؤول بالكامل.' },
    { name: 'username', message: 'يرجى إدخال اسم المستخدم.' },
    {
      name: 'username',
      isValid: ({ length }) => length >= 3,
      message: 'اسم المستخدم يجب أن يتكون من 3 أحرف على الأقل.',
    },
    {
      name: 'email',
      isValid: (email) => !email || isMailAddress(email),
      message: 'يرجى إدخال بريد إلكتروني صالح للمسؤول، أو ترك الحقل فارغاً.',
    },
    {
      name: 'password',
      isValid: ({ length }) => length >= 8,
      message: 'كلمة المرور يجب أن لا تقل عن 8 أحرف.',
    },
    {
      name: 'confirmPassword',
      isValid: (again, { password }) => again === password,
      message: 'كلمتا المرور غير متطابقتين.',
    },
  ],
}

const dataPathInput = byId<HTMLInputElement>('dataPathInput')
const finishButton = byId<HTMLButtonElement>('finishButton')
const reopening = byId('reopening')
/** True if the folder is chosen to open the company in it, false if it is for a new one. */
let isOpening = false
/** The folders that the server proposes. The one for a new company is free, so it cannot be opened. */
const proposed = { forNew: dataPathInput.value, existing: '' }

function readForm(): FirstRunRequest {
  const company = readValues<FirstRunRequest['company']>(byId('companyStep'))
  const { confirmPassword: _, ...admin } = readValues<FirstRunRequest['admin'] & { confirmPassword: string }>(
    byId('adminStep'),
  )
  return {
    company: { ...company, country: 'مصر' },
    storage: { dataPath: dataPathInput.value.trim() },
    admin: { ...admin, email: admin.email || company.email },
  }
}

/** Without an answer, the folder for a new company keeps its value from the markup. */
async function readStatus(): Promise<void> {
  const status = await callApi<SetupOffer>('GET', 'setup/status')
  if (status.ok && !status.data.maySetUp) return location.replace('/desktop-login')
  const known = status.ok ? status.data : await bridge()?.getDataConfig?.()
  propose({ forNew: known?.suggestedNewDataDir || known?.defaultDataDir })
  if (status.ok && status.data.isConfigured) warnOfChange(status.data)
}

async function findExistingFolder(): Promise<void> {
  const answer = await callApi<{ folder: string | null }>('GET', 'setup/existing-folder')
  if (answer.ok && answer.data.folder) propose({ existing: answer.data.folder })
}

/** Fills in a folder that the server proposes, unless the user has entered another one meanwhile. */
function propose({ forNew = proposed.forNew, existing = proposed.existing }): void {
  const isUntouched = dataPathInput.value === proposedFolder()
  Object.assign(proposed, { forNew, existing })
  if (isUntouched) dataPathInput.value = proposedFolder()
}

const proposedFolder = (): string => (isOpening ? proposed.existing : proposed.forNew)

/**
 * Warns that the users of the present company can no longer sign in, because a server works for one company
 * at a time.
 */
function warnOfChange({ company, companyCount, currentDataDir }: SetupOffer): void {
  const present = company && companyCount === 1 ? html`لمنشأة "${bidi(company.name)}"` : 'لمنشآت أخرى'
  const text = html`يعمل هذا الخادم الآن ${present}. عند إتمام هذا المعالج ينتقل إلى المنشأة
    الأخرى، ولا يستطيع المستخدمون الحاليون الدخول حتى يُفتح مجلد بياناتهم من جديد من هذا المعالج:
    <bdi class="path" dir="ltr">${currentDataDir}</bdi>`
  for (const place of document.querySelectorAll<HTMLElement>('.change-notice')) {
    render(place, html`<div>${text}</div>`)
    place.hidden = false
  }
}

async function browseFolder(): Promise<void> {
  const { value } = dataPathInput
  const choose = bridge()?.selectDataDirectory
  const { selectedPath: chosen, error } = choose
    ? await choose(value)
    : { selectedPath: prompt('أدخل مسار المجلد لتخزين البيانات المحلية:', value)?.trim() }
  if (error) wizardState.pointTo(dataPathInput, error)
  if (!chosen) return
  dataPathInput.value = chosen
  hideReopening()
}

/**
 * A folder that already contains a company cannot take a new one. Its administrator can sign in here to open
 * it again.
 */
async function leaveFolderStep(step: number, button: HTMLButtonElement): Promise<boolean> {
  if (step !== FOLDER_STEP) return true
  if (!reopening.hidden) return reopen(button)
  const path = dataPathInput.value.trim()
  const answer = await submitWithButton(button, 'جارٍ التحقق من المجلد...', () =>
    callApi<ValidDirectory>('POST', 'setup/validate-directory', { path, toOpen: isOpening }),
  )
  if (!answer?.ok) {
    if (answer) wizardState.pointTo(dataPathInput, withoutStep(answer.message))
    return false
  }
  const { normalizedPath, company } = answer.data
  dataPathInput.value = normalizedPath
  if (!company) return true
  byId('occupant').textContent = company.name
  reopening.hidden = false
  button.textContent = 'فتح المنشأة'
  byId('reopenUsername').focus()
  return false
}

/** Shows the texts for a new or for an existing company in the storage step. */
function setFolderPurpose({ toOpen }: { toOpen: boolean }): void {
  if (toOpen === isOpening) return
  isOpening = toOpen
  dataPathInput.value = proposedFolder()
  hideReopening()
  for (const part of document.querySelectorAll<HTMLElement>('#storageStep [data-for]'))
    part.hidden = (part.dataset.for === 'existing') !== toOpen
}

function hideReopening(): void {
  if (reopening.hidden) return
  reopening.hidden = true
  const button = reopening.closest('section')?.querySelector('[type=submit]')
  if (button) button.textContent = 'التالي ←'
}

async function reopen(button: HTMLButtonElement): Promise<false> {
  const request: ResumeRequest = {
    storage: { dataPath: dataPathInput.value.trim() },
    admin: readValues<{ username: string; password: string }>(reopening),
  }
  const answer = await submitWithButton(button, 'جارٍ فتح المنشأة...', () =>
    sendOrSignIn(
      () => callApi<ResumeResult>('POST', 'setup/resume', request),
      () => credentialsHere(request.admin),
    ),
  )
  if (answer?.ok) openCompany(answer.data, 'تم فتح المنشأة بنجاح. جاري الانتقال إلى لوحة التحكم...', button)
  else if (answer) showFailure(answer, byId('reopenPassword'))
  return false
}

/** The form for opening a company does not ask for its mail address, so that is taken from the server. */
async function credentialsHere({ username = '', password }: ResumeRequest['admin']): Promise<Credentials> {
  const status = await callApi<SetupOffer>('GET', 'setup/status')
  return { companyEmail: (status.ok && status.data.company?.email) || '', username, password }
}

function populateSummary(): void {
  const { company, storage, admin } = readForm()
  const rows = [
    ['اسم المنشأة:', company.nameAr],
    ['البريد الإلكتروني:', company.email],
    ['العملة الأساسية:', company.currency],
    ['موقع تخزين البيانات المحلية:', storage?.dataPath && isolateLeftToRight(storage.dataPath)],
    ['حساب المدير:', admin.username || 'مدير النظام (Admin)'],
  ]
  const list = rows.map(
    ([name, value]) => html`<div><dt>${name}</dt><dd><bdi>${value || '—'}</bdi></dd></div>`,
  )
  render(byId('summary'), html`${list}`)
  finishButton.textContent = START
}

async function finish(): Promise<void> {
  hideAlert()
  const request = readForm()
  const { company, admin } = request
  const answer = await submitWithButton(finishButton, 'جارٍ تسجيل المنشأة وتجهيز بيئة العمل...', () =>
    sendOrSignIn(
      () => callApi<FirstRunResult>('POST', 'setup/first-run', request),
      () => ({ ...admin, companyEmail: company.email }),
    ),
  )
  if (answer?.ok)
    openCompany(answer.data, 'تم تسجيل المنشأة بنجاح. جاري الانتقال إلى لوحة التحكم...', finishButton)
  else if (answer) {
    finishButton.textContent = `إعادة المحاولة (${START})`
    showFailure(answer, byId('adminPassword'))
  }
}

/** Leads to the field that a refusal names. If it is about a password, that is the field `password`. */
function showFailure(failure: Failure, password: HTMLInputElement): void {
  const [, part, name] = /^FIELD:(\w+)\.(\w+)$/.exec(failure.code) ?? []
  const field = ['INVALID_CREDENTIALS', 'ACCOUNT_LOCKED'].includes(failure.code)
    ? password
    : failure.code === 'COMPANY_EXISTS_IN_PATH'
      ? dataPathInput
      : document.querySelector<HTMLInputElement>(`#${part}Step [name=${name}]`)
  const message = reasonOf(failure, 'حدث خطأ أثناء تهيئة النظام وتسجيل المنشأة')
  if (field) wizardState.pointTo(field, withoutStep(message))
  else showAlert(message)
}

type OpenedSession = FirstRunResult | ResumeResult | DesktopSession

function openCompany(session: OpenedSession, message: string, button: HTMLButtonElement): void {
  const { company, user } = session
  saveSession(session)
  sessionStorage.removeItem(SESSION_END.expired)
  const identity = { companyEmail: company.email ?? '', username: user.username ?? '' }
  rememberIdentity(identity, { isFromSetup: true })
  showAlert(message, 'success')
  button.disabled = true
  button.textContent = 'تم الإعداد بنجاح ✓'
  setTimeout(openDashboard, LEAVE_DELAY_MS)
}

function openDashboard(): void {
  const desktop = bridge()
  if (desktop?.loadUrl) desktop.loadUrl(APPLICATION)
  else if (desktop?.openDashboard) desktop.openDashboard()
  else location.assign(APPLICATION)
}

function navigateToLogin(event: Event): void {
  const open = bridge()?.openDesktopLogin
  if (!open) return
  event.preventDefault()
  open()
}

void openApplicationIfSignedIn()
drawTitleBar('VUVIDAZUR AZE — معالج التهيئة الأولية للمنشأة')
const wizardState = startWizard({
  checks: CHECKS,
  finish,
  onLeave: leaveFolderStep,
  onShow: (step) => {
    if (step !== FOLDER_STEP) setFolderPurpose({ toOpen: false })
    if (step === 5) populateSummary()
  },
})
Object.assign(globalThis, { wizardState })
bindClicks({
  browseFolderBtn: browseFolder,
  openExistingBtn: () => {
    setFolderPurpose({ toOpen: true })
    wizardState.currentStep = FOLDER_STEP
    dataPathInput.select()
  },
  setUpFirstBtn: () => {
    wizardState.currentStep = 2
  },
})
dataPathInput.addEventListener('input', hideReopening)
byId('loginLink').addEventListener('click', navigateToLogin)
void readStatus()
void findExistingFolder()
