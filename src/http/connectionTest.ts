import { readPairingCode } from '../../core/pairing.ts'
import { textOf } from '../../core/text.ts'
import type { Ctx } from './context.ts'
import { Refusal } from './refusal.ts'

const TIMEOUT_MS = 4000

/** Asks a candidate host who it is, on behalf of a page that may not call other servers itself. */
export async function testConnection({ body }: Ctx) {
  const serverUrl = targetOf(body)
  const { status, answer } = await askStatus(serverUrl).catch(() => {
    throw new Refusal(
      `تعذر الوصول إلى الخادم على العنوان (${serverUrl}). تأكد من تشغيل الخادم وسماح جدار الحماية (Firewall) بالاتصال على المنفذ 3000.`,
      { status: 503 },
    )
  })
  if (answer === undefined)
    throw new Refusal(`استجاب الخادم برمز خطأ ${status}. يرجى التحقق من الخادم.`, { status: 502 })
  return { verified: true, serverUrl, hostData: answer?.data }
}

async function askStatus(serverUrl: string) {
  const response = await fetch(`${serverUrl}/api/lan/status`, {
    headers: { Accept: 'application/json' },
    signal: AbortSignal.timeout(TIMEOUT_MS),
  })
  const answer = response.ok ? ((await response.json()) as { data?: unknown } | null) : undefined
  return { status: response.status, answer }
}

function targetOf({ targetUrl, hostUrl, serverUrl, pairingToken }: Ctx['body']): string {
  const target =
    [targetUrl, hostUrl, serverUrl].map(textOf).find(Boolean) ?? targetOfCode(textOf(pairingToken))
  if (!target) throw new Refusal('يرجى إدخال عنوان خادم الشبكة المحلية أو رمز الاقتران.')
  return (/^https?:\/\//i.test(target) ? target : `http://${target}`).replace(/\/+$/, '')
}

function targetOfCode(code: string): string {
  if (!code) return ''
  const pairing = readPairingCode(code)
  if (!pairing) throw new Refusal('رمز الاقتران (Pairing Code) غير صالح أو تالف.')
  const { host, port } = pairing
  return host && port ? `http://${host}:${port}` : ''
}
