import { type Environment, registrationNumber } from '../../core/einvoicing.ts'
import { textOf } from '../../core/text.ts'
import { Refusal } from '../http/refusal.ts'
import { endpointsOf, etaExchange, firstMessage } from './exchange.ts'
import { logExchange } from './log.ts'
import { type EtaSettings, getEtaSettings } from './settings.ts'

/** Requests a new access token. Tokens are not cached. */
export const getAccessToken = (companyId: string): Promise<string> =>
  requestAccessToken(getEtaSettings(companyId, false))

export async function requestAccessToken({
  client_id,
  client_secret,
  environment,
}: EtaSettings): Promise<string> {
  if (!client_id || !client_secret)
    throw new Refusal('بيانات الربط مع مصلحة الضرائب غير مهيأة. أدخل Client ID و Client Secret.')
  const { ok, statusText, body } = await etaExchange('token', environment, { client_id, client_secret })
  const token = textOf(body?.access_token)
  if (ok && token) return token
  const reason = firstMessage(body?.error_description, body?.error, statusText)
  throw new Refusal(`فشل الحصول على رمز الوصول (Access Token) من مصلحة الضرائب المصرية: ${reason}`)
}

export type ConnectionTest = { message: string } & (
  | { success: true; environment: Environment; documentVersion: string }
  | { success: false; diagnostic: 'MISSING_CREDENTIALS'; missingFields: string[] }
  | { success: false; diagnostic: 'AUTH_FAILED'; environment: Environment; statusCode: number }
  | { success: false; diagnostic: 'NETWORK_ERROR'; environment: Environment }
)

/** Tests the stored credentials by requesting a token from the tax authority. */
export async function testConnection(companyId: string): Promise<ConnectionTest> {
  const settings = getEtaSettings(companyId, false)
  const missingFields = missingIn(settings)
  if (missingFields.length > 0)
    return {
      success: false,
      diagnostic: 'MISSING_CREDENTIALS',
      missingFields,
      message: `بيانات الربط غير مكتملة أو غير صالحة. يرجى مراجعة الحقول التالية:${missingFields.map((field) => `\n- ${field}`).join('')}`,
    }
  return tryCredentials(companyId, settings)
}

function missingIn({ taxpayer_id, client_id, client_secret }: EtaSettings): string[] {
  const missing: [string, boolean][] = [
    ['رقم التسجيل الضريبي (9 أرقام صحيحة)', !registrationNumber(taxpayer_id)],
    ['كود العميل (Client ID)', !client_id.trim()],
    ['الرمز السري (Client Secret)', !client_secret.trim()],
  ]
  return missing.filter(([, isMissing]) => isMissing).map(([field]) => field)
}

async function tryCredentials(
  companyId: string,
  { environment, client_id, client_secret, document_version }: EtaSettings,
): Promise<ConnectionTest> {
  const log = (status: string, details: object) =>
    logExchange(companyId, {
      action: 'TEST_CONNECTION',
      status,
      details: { environment, ...details },
      by: { name: 'النظام' },
    })
  try {
    const { ok, status, body } = await etaExchange('token', environment, { client_id, client_secret })
    if (ok && textOf(body?.access_token)) {
      log('SUCCESS', { status, tokenType: body?.token_type, expiresIn: body?.expires_in })
      const label = environment === 'prod' ? 'بيئة التشغيل الفعلية' : 'بيئة الاختبار التجريبية'
      return {
        success: true,
        environment,
        documentVersion: document_version,
        message: `تم التحقق بنجاح! تم الاتصال وتأكيد الاعتماد بخادم مصلحة الضرائب المصرية (${label} - نسخة ${document_version}).`,
      }
    }
    const error = firstMessage(body?.error_description, body?.error) || `رمز الاستجابة: ${status}`
    log('FAILED', { status, error })
    return {
      success: false,
      diagnostic: 'AUTH_FAILED',
      environment,
      statusCode: status,
      message: `فشل التحقق من بيانات الاعتماد لدى مصلحة الضرائب المصرية (${environment}): ${error}. تأكد من صحة Client ID و Client Secret.`,
    }
  } catch (fault) {
    if (!(fault instanceof Refusal)) throw fault
    const { message: error } = fault
    log('NETWORK_ERROR', { error })
    return {
      success: false,
      diagnostic: 'NETWORK_ERROR',
      environment,
      message: `تعذر الوصول إلى خادم مصلحة الضرائب المصرية (${endpointsOf(environment).idServer}): ${error}. تحقق من اتصال الإنترنت أو إعدادات جدار الحماية.`,
    }
  }
}
