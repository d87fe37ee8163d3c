import { readPairingCode, readServerAddress } from '../../core/pairing.ts'
import { textOf } from '../../core/text.ts'
import type { Ctx } from './context.ts'
import { MAX_STATUS_BYTES } from './lan.ts'
import { askServer } from './otherServers.ts'
import { Refusal } from './refusal.ts'

const TIMEOUT_MS = 4000

/** The company of a host (the server that workstations connect to), as its status reports it. */
export interface HostCompany {
  id: string
  name: string
  legalName: string | null
  email: string | null
  currency: string | null
  country: string | null
}

/** The part of a host's status that is passed on to the page. */
interface HostData {
  isHost: true
  hostname: string
  port: number
  isConfigured: boolean
  company: HostCompany | null
}

/**
 * Requests the status of another server on behalf of a page, because browsers block such requests. This route
 * needs no sign-in, so only host and port are taken from the request.
 */
export async function testConnection({ body }: Ctx) {
  const serverUrl = targetOf(body)
  const { status, hostData } = await askStatus(serverUrl).catch(() => {
    throw new Refusal(
      `تعذر الوصول إلى الخادم على العنوان (${serverUrl}). تأكد من تشغيل الخادم وسماح جدار الحماية (Firewall) بالاتصال على المنفذ ${URL.parse(serverUrl)?.port || 80}.`,
      { status: 503 },
    )
  })
  if (!hostData)
    throw new Refusal(`استجاب الخادم برمز خطأ ${status}. يرجى التحقق من الخادم.`, { status: 502 })
  return { verified: true, serverUrl, hostData }
}

async function askStatus(serverUrl: string): Promise<{ status: number; hostData?: HostData }> {
  const response = await askServer(`${serverUrl}/api/lan/status`, MAX_STATUS_BYTES, {
    headers: { Accept: 'application/json' },
    redirect: 'manual',
    signal: AbortSignal.timeout(TIMEOUT_MS),
  })
  if (!response.ok) return { status: response.status }
  const answer = (await response.json()) as { data?: Partial<HostData> } | null
  return { status: response.status, hostData: readHostData(answer?.data) }
}

function readHostData(data: Partial<HostData> | undefined): HostData | undefined {
  if (data?.isHost !== true || typeof data.hostname !== 'string') return undefined
  const { isHost, hostname, port, isConfigured, company } = data
  return {
    isHost,
    hostname,
    port: Number(port),
    isConfigured: Boolean(isConfigured),
    company: company ? companyFactsOf(company) : null,
  }
}

const companyFactsOf = ({ id, name, legalName, email, currency, country }: HostCompany): HostCompany => ({
  id,
  name,
  legalName,
  email,
  currency,
  country,
})

function targetOf({ targetUrl, hostUrl, serverUrl, pairingToken }: Ctx['body']): string {
  const target =
    [targetUrl, hostUrl, serverUrl].map(textOf).find(Boolean) ?? targetOfCode(textOf(pairingToken))
  if (!target) throw new Refusal('يرجى إدخال عنوان خادم الشبكة المحلية أو رمز الاقتران.')
  return (
    readServerAddress(target)?.url ?? `http://${target.replace(/^https?:\/\//i, '').replace(/[/?#].*$/s, '')}`
  )
}

function targetOfCode(code: string): string {
  if (!code) return ''
  const pairing = readPairingCode(code)
  if (!pairing) throw new Refusal('رمز الاقتران (Pairing Code) غير صالح أو تالف.')
  const { host, port } = pairing
  return host && port ? `http://${host}:${port}` : ''
}
