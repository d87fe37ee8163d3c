/** The page at /first-run: five steps from an empty installation to a company and its administrator. */
import { isMailAddress } from '../../core/text.ts'
import type { FirstRunRequest, FirstRunResult, SetupStatus } from '../../src/setup/types.ts'
import { bridge, callApi, html, render, saveSession, withBusy } from '../kit/index.ts'
import { hideAlert, showAlert } from './parts/alert.ts'
import { bindClicks, byId, reasonOf, typed } from './parts/forms.ts'
import { rememberIdentity } from './parts/identity.ts'
import { drawTitleBar } from './parts/titleBar.ts'
import { type Check, startWizard } from './parts/wizard.ts'

const START = 'بدء استخدام VUVIDAZUR AZE'
const DASHBOARD = '/app/dashboard'
const LEAVE_DELAY_MS = 500

const CHECKS: Record<number, readonly Check[]> = {
  2: [
    { name: 'nameAr', message: 'يرجى إدخال اسم الشركة باللغة العربية للمتابعة.' },
    {
      name: 'email',
      isRight: isMailAddress,
      message: 'يرجى إدخال بريد إلكتروني صالح للمنشأة (مثال: info@company.com).',
    },
  ],
  3: [
    { name: 'dataPath', message: 'يرجى تحديد مسار مجلد تخزين البيانات.' },
    {
      name: 'dataPath',
      isRight: (path) => !/program files/i.test(path),
      message:
        'تنبيه: لا يمكن تخزين بيانات الأعمال داخل مجلد Program Files. اختر مجلداً مستقلاً كـ D:\\QORVELIUM Data أو C:\\QORVELIUM Data.',
    },
  ],
  4: [
    { name: 'fullName', message: 'يرجى إدخال اسم المسؤول بالكامل.' },
    { name: 'username', message: 'يرجى إدخال اسم المستخدم.' },
    {
      name: 'password',
      isRight: ({ length }) => length >= 8,
      message: 'كلمة المرور يجب أن لا تقل عن 8 أحرف.',
    },
    {
      name: 'confirmPassword',
      isRight: (again, { password }) => again === password,
      message: 'كلمتا المرور غير متطابقتين.',
    },
  ],
}

const dataPathInput = byId<HTMLInputElement>('dataPathInput')
const finishButton = byId<HTMLButtonElement>('finishButton')

function readForm(): FirstRunRequest {
  const company = typed<FirstRunRequest['company']>(byId('companyStep'))
  const { confirmPassword: _, ...admin } = typed<FirstRunRequest['admin'] & { confirmPassword: string }>(
    byId('adminStep'),
  )
  return {
    company: { ...company, country: 'مصر' },
    storage: { dataPath: dataPathInput.value.trim() },
    admin: { ...admin, email: admin.email || company.email },
  }
}

/** Puts in what the server proposes. Without an answer the field keeps what the markup has. */
async function proposeFolder(): Promise<void> {
  const status = await callApi<Partial<SetupStatus>>('GET', 'setup/status')
  const known = status.ok ? status.data : await bridge()?.getDataConfig?.()
  dataPathInput.value = known?.suggestedNewDataDir || known?.defaultDataDir || dataPathInput.value
}

async function browseFolder(): Promise<void> {
  const { value } = dataPathInput
  const choose = bridge()?.selectDataDirectory
  const chosen = choose
    ? (await choose(value)).selectedPath
    : prompt('أدخل مسار المجلد لتخزين البيانات المحلية:', value)?.trim()
  if (chosen) dataPathInput.value = chosen
}

function populateSummary(): void {
  const { company, storage, admin } = readForm()
  const rows = [
    ['اسم المنشأة:', company.nameAr],
    ['البريد الإلكتروني:', company.email],
    ['العملة الأساسية:', company.currency],
    ['موقع تخزين البيانات المحلية:', storage?.dataPath],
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
  const send = () => callApi<FirstRunResult>('POST', 'setup/first-run', request)
  const answer = await withBusy(finishButton, 'جارٍ تسجيل المنشأة وتجهيز بيئة العمل...', send)
  if (!answer) return
  if (!answer.ok) {
    showAlert(reasonOf(answer, 'حدث خطأ أثناء تهيئة النظام وتسجيل المنشأة'))
    finishButton.textContent = `إعادة المحاولة (${START})`
    return
  }
  saveSession(answer.data)
  sessionStorage.removeItem('qorvelium_session_expired')
  rememberIdentity({ companyEmail: request.company.email, username: request.admin.username })
  showAlert('تم تسجيل المنشأة بنجاح. جاري الانتقال إلى لوحة التحكم...', 'success')
  finishButton.disabled = true
  finishButton.textContent = 'تم الإعداد بنجاح ✓'
  setTimeout(openDashboard, LEAVE_DELAY_MS)
}

function openDashboard(): void {
  const desktop = bridge()
  if (desktop?.loadUrl) desktop.loadUrl(DASHBOARD)
  else if (desktop?.openDashboard) desktop.openDashboard()
  else location.assign(DASHBOARD)
}

function navigateToLogin(event: Event): void {
  const open = bridge()?.openDesktopLogin
  if (!open) return
  event.preventDefault()
  open()
}

drawTitleBar('VUVIDAZUR AZE — معالج التهيئة الأولية للمنشأة')
bindClicks({ browseFolderBtn: browseFolder })
byId('loginLink').addEventListener('click', navigateToLogin)
const wizardState = startWizard({ checks: CHECKS, finish, onShow: (step) => step === 5 && populateSummary() })
Object.assign(globalThis, { wizardState })
void proposeFolder()
