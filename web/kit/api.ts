/**
 * Sends requests to the API. A read belongs to the place on the page that it fills (`latest.ts`), a write to
 * the form that sends it (`sending.ts`). Long lists are cached (`listCache.ts`).
 */
import { getLocalDateString, mapToIanaTimezone } from '../../core/dates.ts'
import { getCurrentLoad } from './latest.ts'
import { applyListChanges, cachedList } from './listCache.ts'
import { missingLists } from './missingLists.ts'
import { getCurrentSubmission } from './sending.ts'
import { readCompany, readToken } from './session.ts'
import { showSuccessWarning } from './toast.ts'

export interface Success<T> {
  ok: true
  status: number
  data: T
  message: string
}

/**
 * A refusal by the server, or no usable answer. Without any answer `status` is 0 and `code` is `NO_ANSWER`.
 */
export interface Failure {
  ok: false
  status: number
  /** In Arabic, ready to be shown to the user. */
  message: string
  code: string
  /** The id of the field that the user has to correct, if known. */
  field?: string
  /** Data for the action that is offered with a refusal of this code, see `offerOnRefusal`. */
  remedy?: unknown
}

/** The result of a request. `data` exists only after `ok` has been tested. */
export type Answer<T> = Success<T> | Failure

export type Method = 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE'

let missingRight: (...paths: string[]) => string | undefined = () => undefined

/**
 * Sets the function that returns the message for paths that the user has no right to read. The shell sets
 * it, because it knows the user's rights.
 */
export function setMissingRightCheck(reason: typeof missingRight): void {
  missingRight = reason
}

/**
 * Sends a request to a path below /api/. Never throws: a broken connection, or an abort by `signal`, is
 * returned as a `Failure` like any refusal. If `latest` has aborted the request, because it was superseded or
 * its place was removed, the code is `ENDED`.
 */
export async function callApi<T>(
  method: Method,
  path: string,
  body?: object,
  signal?: AbortSignal,
  headers?: Record<string, string>,
): Promise<Answer<T>> {
  // Not sent without the right, because the server would record the attempt as an access violation.
  const lacking = method === 'GET' && missingRight(path)
  if (lacking) return refused(lacking, 'FORBIDDEN', 403)
  const submission = getCurrentSubmission()
  // Only reads belong to a load: a write must not be aborted when the user moves on.
  const load = method === 'GET' ? getCurrentLoad() : undefined
  load?.addRequest(path)
  // Callers that send their own headers handle list versions themselves.
  const held = method === 'GET' && !headers ? cachedList(path) : undefined
  const request = {
    method,
    headers: {
      ...headersOf(body),
      ...(method === 'GET' ? {} : submission?.nextHeaders(path)),
      ...(held && { 'X-List-Version': held.version }),
      ...headers,
    },
    body: body && JSON.stringify(submission?.withApproval(body) ?? body),
    signal: AbortSignal.any([signal, submission?.signal, load?.signal].filter((one) => one !== undefined)),
  }
  const answer = await send<T>(path, request)
  if (load?.signal.aborted) return refused('', 'ENDED')
  load?.addAnswer(answer)
  submission?.addAnswer(answer)
  if (answer.ok && held) return { ...answer, data: applyListChanges(path, held, answer.data) as T }
  if (answer.ok || answer.code !== 'NO_ANSWER' || !submission || !readToken()) return answer
  return { ...answer, message: `${answer.message} إعادة الإرسال آمنة: لا يُحفظ النموذج مرتين.` }
}

/** What the form that is being opened says about the lists that it lacks: one message for all missing rights. */
export function takeMissingLists(): string[] {
  const failures = [...missingLists].filter(([path]) => !missingRight(path)).map(([, reason]) => reason)
  const texts = new Set([missingRight(...missingLists.keys()) ?? '', ...failures])
  missingLists.clear()
  return [...texts].filter(Boolean)
}

/** Loads the rows of a list below tenant/. On failure the list is empty, and a form that opens next says why. */
export async function loadRows<T>(path: string): Promise<T[]> {
  const answer = await callApi<T[]>('GET', `tenant/${path}`)
  if (!answer.ok) missingLists.set(`tenant/${path}`, answer.message)
  return answer.ok && Array.isArray(answer.data) ? answer.data : []
}

async function send<T>(path: string, request: RequestInit): Promise<Answer<T>> {
  let status = 0
  let text: string
  try {
    const response = await fetch(`/api/${path}`, request)
    status = response.status
    // For long answers, blob().text() is several times as fast as text().
    text = await (await response.blob()).text()
  } catch {
    return refused('تعذر الاتصال بالخادم. تحقق من تشغيله ومن اتصال الشبكة ثم أعد المحاولة.', 'NO_ANSWER')
  }
  return readEnvelope<T>(status, text)
}

/** A successful answer that the page itself creates, without a request. */
export function accepted<T>(data: T, message = ''): Success<T> {
  return { ok: true, status: 200, data, message }
}

export function refused(message: string, code = '', status = 0): Failure {
  return { ok: false, status, message, code }
}

/** A refusal that the dialog shows at one field, which gets the focus. */
export const refusedField = (field: string, message: string): Failure => ({ ...refused(message), field })

function headersOf(body: object | undefined): Record<string, string> {
  return { ...sessionHeaders(), ...(body ? { 'Content-Type': 'application/json' } : {}) }
}

/** The session token, and the client's time zone and local date. */
export function sessionHeaders(): Record<string, string> {
  const token = readToken()
  const timezone =
    mapToIanaTimezone(readCompany()?.timezone) ?? Intl.DateTimeFormat().resolvedOptions().timeZone
  return {
    ...(token ? { Authorization: `Bearer ${token}` } : {}),
    ...(timezone ? { 'X-Client-Timezone': timezone } : {}),
    'X-Client-Local-Date': getLocalDateString(new Date(), timezone),
  }
}

interface Envelope<T> {
  success: boolean
  message?: string | null
  /** A warning that accompanies a success. */
  aside?: string
  /** The same text as `message`; some refusals have only this one. */
  error?: string | null
  code?: string
  remedy?: unknown
  data: T
}

function readEnvelope<T>(status: number, text: string): Answer<T> {
  const envelope = parseEnvelope<T>(text)
  if (typeof envelope?.success !== 'boolean') {
    // A reverse proxy answers so while the server behind it is stopped.
    const reason = [502, 503, 504].includes(status) ? 'الخادم لا يرد الآن' : 'وصل من الخادم رد غير مفهوم'
    return refused(`${reason} (${status}). أعد المحاولة بعد قليل.`, 'NO_JSON', status)
  }

  const { success, data, error, message = error, code, remedy, aside } = envelope
  if (aside) showSuccessWarning(aside)
  if (success && status < 400) return { ok: true, status, data, message: message ?? '' }
  if (!message) return refused('رفض الخادم الطلب دون ذكر السبب.', code ?? 'NO_REASON', status)
  return { ...refused(message, code, status), ...(remedy === undefined ? {} : { remedy }) }
}

function parseEnvelope<T>(text: string): Envelope<T> | null {
  try {
    return JSON.parse(text)
  } catch {
    return null
  }
}
