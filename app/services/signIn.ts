import type { DesktopSession } from '../../src/access/desktopSignIn.ts'
import { hardwareFingerprintService } from '../../src/setup/fingerprint.ts'
import { clockHeaders, requestServer } from './serverRequests.ts'

export type SignInResult =
  { success: true; data: DesktopSession } | { success: false; message: string; code: string }

/** The server's answer. The code of a refusal can be in one of several places. */
interface Reply {
  success?: boolean
  message?: string
  code?: string
  error?: { code?: string }
  details?: { code?: string }
  data: DesktopSession
}

const failure = (code: string, message: string): SignInResult => ({ success: false, message, code })

/**
 * Signs a user in at the server. The device information is determined here and replaces what the page has
 * sent.
 */
export async function desktopLogin(serverUrl: string, credentials: unknown): Promise<SignInResult> {
  const { fingerprint, hostname, osInfo, appVersion } = hardwareFingerprintService.getDeviceFingerprint()
  const deviceInfo = { fingerprint, deviceName: hostname, osInfo, appVersion }
  let response: Response
  try {
    response = await requestServer(`${serverUrl}/api/license/desktop-login`, {
      method: 'POST',
      headers: clockHeaders(),
      body: { ...(credentials as object), deviceInfo },
    })
  } catch (error) {
    console.error('[QORVELIUM Desktop] Network error connecting to local server:', (error as Error).message)
    return failure(
      'SERVER_UNREACHABLE',
      'تعذر الاتصال بخادم النظام الداخلي. يرجى التأكد من تشغيل البرنامج والمحاولة مجدداً.',
    )
  }
  const reply = await readReply(response)
  if (!reply) return failure('INVALID_RESPONSE', 'استجابة غير صالحة من خادم النظام المحلي.')
  const { success, data, message, code, error, details } = reply
  if (response.ok && success === true) return { success: true, data }
  return failure(
    code || error?.code || details?.code || 'AUTH_FAILED',
    message || 'فشل تسجيل الدخول. يرجى التحقق من صحة البيانات المدخلة.',
  )
}

async function readReply(response: Response): Promise<Reply | undefined> {
  try {
    const reply: unknown = await response.json()
    return reply && typeof reply === 'object' ? (reply as Reply) : undefined
  } catch (error) {
    console.error('[QORVELIUM Desktop] The answer to the sign-in is no JSON:', (error as Error).message)
    return undefined
  }
}

/**
 * The difference between the clocks of this computer and the server. Without an answer there is no warning.
 */
export async function checkClockSync(serverUrl: string): Promise<object> {
  const unknown = { valid: true, isDriftExceeded: false }
  try {
    const response = await requestServer(`${serverUrl}/api/public/time`, { headers: clockHeaders() })
    if (!response.ok) return unknown
    const { data } = (await response.json()) as { data?: { drift?: object } }
    return data?.drift ?? unknown
  } catch {
    return unknown
  }
}
