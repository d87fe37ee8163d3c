import type { AdministratorSession } from '../../../src/backoffice/session/signIn.ts'
import { callApi, dropSignIn, type Failure, showToast } from '../../kit/index.ts'
import { showAlert } from '../../pages/parts/alert.ts'
import { byId } from '../../pages/parts/forms.ts'
import { clientHeaders } from './requests.ts'
import { storeToken, tryStorage } from './session.ts'
import { showAdminDashboard } from './shell.ts'

const TIMEOUT_MS = 15_000

const UNREACHABLE = 'تعذر الاتصال بالخادم، يرجى المحاولة مرة أخرى.'
const LOCKED =
  'تم تجاوز الحد الأقصى لمحاولات تسجيل الدخول الخاطئة (5 محاولات). تم تفعيل الحظر المؤقت لمدة 15 دقيقة.'

export interface Credentials {
  identifier: string
  password: string
}

/** Returns whether the sign-in has succeeded. */
export async function handleAdminLogin(credentials: Credentials): Promise<boolean> {
  const limit = AbortSignal.timeout(TIMEOUT_MS)
  const answer = await callApi<AdministratorSession>(
    'POST',
    'superadmin/login',
    credentials,
    limit,
    clientHeaders(),
  )
  if (!answer.ok) {
    showAlert(refusalText(answer))
    return false
  }
  try {
    storeToken(answer.data.token)
    tryStorage(dropSignIn)
    byId<HTMLInputElement>('admin-password').value = ''
    showAdminDashboard(answer.data.user)
  } catch (error) {
    console.error('Admin sign-in error:', error)
    showAlert('حدث خطأ أثناء تسجيل الدخول، يرجى المحاولة لاحقًا.')
    return false
  }
  showToast('تم تسجيل الدخول بنجاح كمسؤول رئيسي.', 'success')
  return true
}

function refusalText({ status, code, message }: Failure): string {
  const hasNoReason = code === 'NO_REASON'
  if (code === 'NO_ANSWER' || code === 'NO_JSON') return UNREACHABLE
  if (status === 403 || code === 'UNAUTHORIZED_ACCOUNT')
    return 'هذا الحساب غير مصرح له بالدخول إلى لوحة الإدارة المركزية.'
  if (status === 429 || code === 'RATE_LIMIT_EXCEEDED') return hasNoReason ? LOCKED : message
  if (status >= 500) return UNREACHABLE
  return hasNoReason ? 'بيانات تسجيل الدخول غير صحيحة.' : message
}

export function toggleAdminPasswordVisibility(): void {
  const password = byId<HTMLInputElement>('admin-password')
  password.type = password.type === 'password' ? 'text' : 'password'
  byId('btn-toggle-password').ariaPressed = String(password.type === 'text')
}
