/**
 * The page at /desktop-login, where the users of a company sign in with its mail address, a user name and a
 * password.
 */
import { isolateLeftToRight } from '../../core/text.ts'
import type { SetupOffer } from '../../src/setup/types.ts'
import {
  bridge,
  type Credentials,
  callApi,
  type Failure,
  type Identity,
  SESSION_END,
  SIGN_IN_FAILED,
  saveSession,
  signIn,
} from '../kit/index.ts'
import { showAlert } from './parts/alert.ts'
import { APPLICATION, openApplicationIfSignedIn } from './parts/entrance.ts'
import { bindClicks, bindForm, byId, reasonOf } from './parts/forms.ts'
import { clearSavedIdentity, rememberedIdentity, rememberIdentity } from './parts/identity.ts'
import { startLanDialog } from './parts/lanDialog.ts'
import { drawTitleBar } from './parts/titleBar.ts'

const LEAVE_DELAY_MS = 800

/**
 * The program starts a server on every computer, and knows no company after it was unpacked into a new folder. A second
 * company that is set up there would be apart from the real books.
 */
const ifCompanyExists = (): string =>
  `إن كان مجلد بيانات شركتك على هذا الجهاز، فافتحه في المعالج. وإن كانت على جهاز آخر، فلا تبدأ الإعداد هنا: ${
    bridge()?.isDesktop
      ? 'اربط هذا الجهاز به من "إعدادات الشبكة المحلية".'
      : 'افتح عنوان ذلك الجهاز في المتصفح، وتجده عليه في "إعدادات الشبكة المحلية".'
  }`

/** Messages that replace those of the server, because they refer to what stands beside the form. */
const PAGE_MESSAGES: Record<string, string> = {
  NO_COMPANY_REGISTERED:
    'لم يتم تسجيل أي شركة في النظام حتى الآن. يرجى البدء بمعالج إعداد الشركة أولاً من الأسفل.',
  COMPANY_NOT_FOUND: 'بيانات الدخول غير صحيحة (البريد الإلكتروني للشركة غير مسجل).',
}

const companyEmail = byId<HTMLInputElement>('companyEmail')
const username = byId<HTMLInputElement>('username')
const password = byId<HTMLInputElement>('password')
const rememberMe = byId<HTMLInputElement>('rememberMe')

/** Whether the user has typed or clicked. Late answers then leave his focus where it is. */
let hasInteracted = false

/** Fills in the last user, unless he could no longer sign in. */
async function initRememberedIdentity(): Promise<void> {
  warnOfExpiry()
  const status = await readStatus()
  if (status) describeSetup(status)
  byId('setupCard').ariaBusy = null
  const identity = status?.isConfigured === false ? null : await rememberedIdentity()
  if (!identity || (await isStale(identity))) return clearSavedIdentity()
  // The user may have begun to type another name.
  if (companyEmail.value || username.value) return
  companyEmail.value = identity.companyEmail
  username.value = identity.username
  rememberMe.checked = true
  if (!hasInteracted) password.focus()
}

/** Only an answer can prove that the saved user is outdated. Without one he is kept. */
async function isStale(identity: Identity): Promise<boolean> {
  const answer = await callApi<{ valid: boolean }>('POST', 'auth/validate-saved-identity', identity)
  return answer.ok && !answer.data.valid
}

/** The application leads here when a session has ended. */
function warnOfExpiry(): void {
  const isSentHere = new URLSearchParams(location.search).get('expired') === '1'
  if (!isSentHere && sessionStorage.getItem(SESSION_END.expired) !== '1') return
  const isRestored = sessionStorage.getItem(SESSION_END.restored) === '1'
  const isEnded = sessionStorage.getItem(SESSION_END.ended) === '1'
  for (const key of Object.values(SESSION_END)) sessionStorage.removeItem(key)
  if (isRestored)
    showAlert(
      'استُعيدت البيانات من نسخة احتياطية. سجّل الدخول من جديد بكلمة مرورك الحالية، أو بكلمة مرورك وقت النسخة إن كانت لمنشأة أخرى.',
      'success',
    )
  else if (isEnded)
    showAlert(
      'أُنهيت جلسة عملك، كما يحدث عند تغيير كلمة المرور أو إيقاف الحساب أو استعادة نسخة احتياطية. سجّل الدخول من جديد، وإن لم تُقبل بياناتك فراجع مدير منشأتك.',
      'warning',
    )
  else showAlert('انتهت صلاحية الجلسة لمرور فترة عدم نشاط. يرجى تسجيل الدخول مرة أخرى للمتابعة.', 'warning')
}

/** Undefined if the status could not be loaded. That does not mean that there is no company. */
async function readStatus(): Promise<SetupOffer | undefined> {
  const answer = await callApi<SetupOffer>('GET', 'setup/status')
  return answer.ok ? answer.data : undefined
}

/**
 * On a new installation the setup is highlighted as the next step; later it is only for an additional
 * company. Browsers on other machines may neither set up the server nor change its network settings, so the
 * buttons for this are hidden there.
 */
function describeSetup({ isConfigured, company, companyCount, maySetUp = true }: SetupOffer): void {
  // The server may work for another company since the last visit.
  if (isConfigured && company && companyCount === 1) {
    // The address may have changed too.
    const address = company.email ? `، وبريدها ${isolateLeftToRight(company.email)}` : ''
    byId('authSubtitle').textContent =
      `يعمل هذا الخادم لمنشأة "${company.name}"${address}. أدخل بيانات حسابك فيها لتسجيل الدخول.`
  }
  byId('setupCard').hidden = !maySetUp
  byId('btnLanConfig').hidden = !maySetUp && !bridge()?.isDesktop
  byId('setupCard').classList.toggle('is-next', !isConfigured)
  if (isConfigured) {
    byId('setupTitle').textContent = 'تأسيس منشأة جديدة أو بيئة عمل إضافية؟'
    const others = company && companyCount === 1 ? `مستخدمو "${company.name}"` : 'مستخدمو المنشآت الحالية'
    byId('setupText').textContent =
      `يمكنك تأسيس منشأة جديدة في مسار تخزين مستقل، أو فتح منشأة سابقة من مجلدها. ينتقل هذا الخادم عندئذ إلى العمل بها، ولا يستطيع ${others} الدخول حتى يُفتح مجلد منشأتهم من جديد.`
    byId('setupLabel').textContent = 'معالج إعداد منشأة جديدة (مسار مستقل)'
  } else {
    byId('setupText').textContent =
      `مرحباً بك! لم يتم تسجيل أي شركة على هذا الجهاز بعد. ابدأ بإعداد شركتك. ${ifCompanyExists()}`
  }
}

async function handleDesktopLogin(credentials: Credentials): Promise<void> {
  if ((await readStatus())?.isConfigured === false)
    return showAlert(
      `لم يتم تسجيل أي شركة في النظام حتى الآن. يرجى الضغط على "ابدأ معالج إعداد الشركة" أدناه للبدء. ${ifCompanyExists()}`,
      'warning',
    )
  const answer = await signIn(credentials)
  if (!answer.ok) return showAlert(textOf(answer))
  showAlert('تم تسجيل الدخول بنجاح. جاري تحميل النظام...', 'success')
  if (credentials.rememberMe) rememberIdentity(credentials)
  else clearSavedIdentity()
  saveSession(answer.data)
  setTimeout(() => location.assign(APPLICATION), LEAVE_DELAY_MS)
}

const textOf = (failure: Failure): string => PAGE_MESSAGES[failure.code] ?? reasonOf(failure, SIGN_IN_FAILED)

async function navigateToSetupWizard(): Promise<void> {
  const open = bridge()?.openSetupWizard
  if (open) open()
  else location.assign('/first-run')
}

function togglePasswordVisibility(): void {
  password.type = password.type === 'password' ? 'text' : 'password'
  byId('btnShowPassword').ariaPressed = String(password.type === 'text')
}

void openApplicationIfSignedIn()
drawTitleBar('Vuvidazur AZE — تطبيق سطح المكتب لنظام Windows')
bindForm('desktopLoginForm', {
  busy: 'جارٍ التحقق من البيانات...',
  missing: 'يرجى ملء جميع الحقول المطلوبة.',
  send: handleDesktopLogin,
})
bindClicks({ btnStartSetupWizard: navigateToSetupWizard, btnShowPassword: togglePasswordVisibility })
rememberMe.addEventListener('change', () => rememberMe.checked || clearSavedIdentity())
for (const eventType of ['keydown', 'pointerdown'])
  addEventListener(eventType, () => {
    hasInteracted = true
  })
companyEmail.focus()
void initRememberedIdentity()
startLanDialog()
