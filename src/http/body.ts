/** Reads request bodies, and refuses those that would take too much memory or time. */
import type { IncomingMessage } from 'node:http'
import { Refusal } from './refusal.ts'

export interface BodyLimits {
  /** A longer body is not kept in memory. */
  maxBytes: number
  /**
   * A client only reads the response after it has sent its whole body. So up to this size a body is still
   * received, and then answered as too long.
   */
  maxReceivedBytes?: number
  timeoutMs: number
}

/** Returned for a body that was received completely, but is longer than this caller may send. */
export const TOO_LONG = Symbol('A body that was not kept')

/**
 * Parses the JSON body of a request. A missing or invalid body yields an empty object. Returns undefined if a
 * body exceeds a limit, in which case the connection is closed, or if the client has aborted, because a
 * partial body must not be processed.
 */
export async function parseRequestBody(req: IncomingMessage, limits: BodyLimits): Promise<unknown> {
  const text = await readText(req, limits)
  return typeof text === 'string' ? parseBody(text) : text
}

function readText(
  req: IncomingMessage,
  { maxBytes, maxReceivedBytes = maxBytes, timeoutMs }: BodyLimits,
): Promise<string | typeof TOO_LONG | undefined> {
  return new Promise((settle) => {
    const resolve = (text: string | typeof TOO_LONG | undefined) => {
      clearTimeout(timer)
      settle(text)
    }
    const giveUp = () => {
      req.destroy()
      resolve(undefined)
    }
    const timer = setTimeout(giveUp, timeoutMs)
    const chunks: Buffer[] = []
    let bytes = 0
    req.on('data', (chunk: Buffer) => {
      bytes += chunk.length
      if (bytes <= maxBytes) chunks.push(chunk)
      else if (bytes <= maxReceivedBytes) chunks.length = 0
      else giveUp()
    })
    req.on('end', () => resolve(bytes > maxBytes ? TOO_LONG : Buffer.concat(chunks).toString('utf8')))
    req.on('error', () => resolve(undefined))
  })
}

function parseBody(text: string): unknown {
  const { depth, values, fields } = measureJson(text)
  if (values > MAX_VALUES || fields > MAX_FIELDS) throw tooMuchRefusal()
  if (depth > MAX_DEPTH) return {}
  const body = readJson(text)
  const { lines, items }: Record<string, unknown> = Object(body)
  if ([lines, items].some((sent) => Array.isArray(sent) && sent.length > MAX_LINES)) throw tooMuchRefusal()
  return body
}

function readJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return {}
  }
}

const tooMuchRefusal = () =>
  new Refusal('يحتوي الطلب على بيانات أكثر مما يُعالج دفعة واحدة. قسّمه إلى أجزاء أصغر.', {
    status: 413,
    code: 'TOO_MUCH_AT_ONCE',
  })

/** Deeply nested JSON would take seconds to parse and block all other requests. No page sends any. */
const MAX_DEPTH = 100

/**
 * A document is written in one synchronous transaction. With this many lines it blocks the server for less
 * than a second. Real documents have a hundredth of them.
 */
const MAX_LINES = 5000

/**
 * A body can hold millions of values, each of which takes time. The longest document stays below this limit,
 * even if `asRead` repeats its lines.
 */
const MAX_VALUES = 200_000

/** The fields of a single object. No page sends a tenth of them. */
const MAX_FIELDS = 1000

/**
 * Measures nesting depth, number of values and the largest number of fields in one object
 * without parsing the JSON.
 */
function measureJson(text: string) {
  const extent = { depth: 0, values: 1, fields: 0 }
  /** The number of fields in each object or array that is still open. */
  const open: number[] = []
  for (let at = 0; at < text.length; at++) {
    const mark = text[at]
    if (mark === '"') at = endOfString(text, at)
    else if (mark === ',') extent.values++
    else if (mark === ':') {
      const fields = (open.pop() ?? 0) + 1
      open.push(fields)
      extent.fields = Math.max(extent.fields, fields)
    } else if (mark === '[' || mark === '{') {
      extent.values++
      extent.depth = Math.max(extent.depth, open.push(0))
    } else if (mark === ']' || mark === '}') open.pop()
  }
  return extent
}

/** The position of the closing quote. `indexOf` is much faster than checking each character. */
function endOfString(text: string, start: number): number {
  for (let end = text.indexOf('"', start + 1); end > 0; end = text.indexOf('"', end + 1)) {
    let before = end
    while (text[before - 1] === '\\') before--
    if ((end - before) % 2 === 0) return end
  }
  return text.length
}
