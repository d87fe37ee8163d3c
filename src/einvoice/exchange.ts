/** Sends requests to the tax authority and reads its answers. */
import { type Environment, MAY_HAVE_ARRIVED } from '../../core/einvoicing.ts'
import { textOf } from '../../core/text.ts'
import { askServer } from '../http/otherServers.ts'
import { Refusal } from '../http/refusal.ts'
import type { EtaDocument } from './document.ts'

/** Default addresses of the tax authority. Environment variables of the server can replace them. */
const ADDRESSES = {
  preprod: {
    ID: 'https://id.preprod.eta.gov.eg',
    API: 'https://api.preprod.invoicing.eta.gov.eg',
    PORTAL: 'https://preprod.invoicing.eta.gov.eg',
  },
  prod: {
    ID: 'https://id.eta.gov.eg',
    API: 'https://api.invoicing.eta.gov.eg',
    PORTAL: 'https://invoicing.eta.gov.eg',
  },
} as const

export interface Endpoints {
  /** Issues access tokens. */
  idServer: string
  apiBase: string
  portalBase: string
}

export function endpointsOf(environment: Environment): Endpoints {
  const base = (part: 'ID' | 'API' | 'PORTAL') => {
    const configured = process.env[`QORVELIUM_ETA_${environment.toUpperCase()}_${part}_URL`]
    return (configured || ADDRESSES[environment][part]).replace(/\/+$/, '')
  }
  return { idServer: `${base('ID')}/connect/token`, apiBase: base('API'), portalBase: base('PORTAL') }
}

interface RequestParameters {
  token: { client_id: string; client_secret: string }
  submission: { token: string; document: EtaDocument }
  details: { token: string; uuid: string }
  cancellation: { token: string; uuid: string; reason: string }
}

/** Answers contain whole documents with all their lines. */
const MAX_ANSWER_BYTES = 10 * 1024 * 1024

interface EtaRequest {
  method: 'GET' | 'POST' | 'PUT'
  url: string
  headers: Record<string, string>
  body?: string
  /** Timeout for the answer. */
  seconds: number
  /** Appended to the error message if no answer arrives. */
  ifLost?: string
}

const bearer = (token: string) => ({ Authorization: `Bearer ${token}` })
const JSON_BODY = { 'Content-Type': 'application/json' }

const EXCHANGES: {
  [Kind in keyof RequestParameters]: (at: Endpoints, parameters: RequestParameters[Kind]) => EtaRequest
} = {
  token: ({ idServer }, { client_id, client_secret }) => ({
    method: 'POST',
    url: idServer,
    headers: { 'Content-Type': 'application/x-www-form-urlencoded' },
    body: String(
      new URLSearchParams({
        grant_type: 'client_credentials',
        client_id,
        client_secret,
        scope: 'InvoicingAPI',
      }),
    ),
    seconds: 12,
  }),
  submission: ({ apiBase }, { token, document }) => ({
    method: 'POST',
    url: `${apiBase}/api/v1.0/documentsubmissions`,
    headers: { ...JSON_BODY, ...bearer(token) },
    body: JSON.stringify({ documents: [document] }),
    seconds: 60,
    ifLost: `، ${MAY_HAVE_ARRIVED}`,
  }),
  details: ({ apiBase }, { token, uuid }) => ({
    method: 'GET',
    url: `${apiBase}/api/v1.0/documents/${encodeURIComponent(uuid)}/details`,
    headers: bearer(token),
    seconds: 30,
  }),
  cancellation: ({ apiBase }, { token, uuid, reason }) => ({
    method: 'PUT',
    url: `${apiBase}/api/v1.0/documents/state/${encodeURIComponent(uuid)}/state`,
    headers: { ...JSON_BODY, ...bearer(token) },
    body: JSON.stringify({ status: 'cancelled', reason }),
    seconds: 30,
  }),
}

export type EtaBody = Readonly<Record<string, unknown>>

export interface EtaAnswer {
  ok: boolean
  status: number
  statusText: string
  /** Null if the answer was not a JSON object. */
  body: EtaBody | null
}

/**
 * Sends a request to the tax authority; all requests go through here. Throws a `Refusal` with the reason if
 * no answer arrives.
 */
export async function etaExchange<Kind extends keyof RequestParameters>(
  kind: Kind,
  environment: Environment,
  parameters: RequestParameters[Kind],
): Promise<EtaAnswer> {
  const { url, seconds, ifLost = '', ...request } = EXCHANGES[kind](endpointsOf(environment), parameters)
  assertPrivate(url)
  try {
    const response = await askServer(url, MAX_ANSWER_BYTES, {
      ...request,
      redirect: 'manual',
      signal: AbortSignal.timeout(seconds * 1000),
    })
    const { ok, status, statusText } = response
    return { ok, status, statusText: statusText || String(status), body: parseRecord(await response.text()) }
  } catch (error) {
    throw new Refusal(faultOf(error as ConnectionFault, seconds) + ifLost)
  }
}

const THIS_MACHINE = ['localhost', '127.0.0.1', '[::1]']

/** Requires HTTPS, except to this machine, because requests carry secrets. */
function assertPrivate(address: string): void {
  const url = URL.parse(address)
  if (url?.protocol === 'https:') return
  if (url?.protocol === 'http:' && THIS_MACHINE.includes(url.hostname)) return
  throw new Refusal(`عنوان مصلحة الضرائب في إعدادات الخادم غير آمن (${address})، ويجب أن يبدأ بـ https`)
}

type ConnectionFault = Error & { cause?: { code?: string; message?: string } }

function faultOf({ name, message, cause }: ConnectionFault, seconds: number): string {
  if (name === 'TimeoutError') return `لم يصل رد مصلحة الضرائب خلال ${seconds} ثانية`
  return `انقطع الاتصال بمصلحة الضرائب (${cause?.code ?? cause?.message ?? message})`
}

function parseRecord(text: string): EtaBody | null {
  try {
    return asRecord(JSON.parse(text))
  } catch {
    return null
  }
}

export const asRecord = (value: unknown): EtaBody | null =>
  value && typeof value === 'object' && !Array.isArray(value) ? (value as EtaBody) : null

export const recordsIn = (value: unknown): EtaBody[] =>
  Array.isArray(value) ? value.map(asRecord).filter((record) => record !== null) : []

/**
 * The first value that contains a message. The authority reports errors as texts or as objects with
 * `message`.
 */
export function firstMessage(...values: unknown[]): string {
  return values.map((value) => textOf(value) || textOf(asRecord(value)?.message)).find(Boolean) ?? ''
}
