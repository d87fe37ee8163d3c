import type { IncomingMessage } from 'node:http'
import { Refusal } from './refusal.ts'

export interface BodyLimits {
  /** What is longer is not kept. */
  mostBytes: number
  /** Nobody hears an answer before he has said everything, so this much is read of it all the same. */
  mostHeard?: number
  mostMs: number
}

/** Stands for a body that was heard to its end, and is longer than its caller may send. */
export const TOO_LONG = Symbol('A body that was not kept')

/**
 * The JSON that a request carries; an empty record when it carries none or no valid JSON. Undefined when the
 * body is beyond a limit, which ends the connection, or has broken off: half a request is never acted on.
 */
export async function parseRequestBody(req: IncomingMessage, limits: BodyLimits): Promise<unknown> {
  const text = await readText(req, limits)
  return typeof text === 'string' ? parsed(text) : text
}

function readText(
  req: IncomingMessage,
  { mostBytes, mostHeard = mostBytes, mostMs }: BodyLimits,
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
    const timer = setTimeout(giveUp, mostMs)
    const chunks: Buffer[] = []
    let bytes = 0
    req.on('data', (chunk: Buffer) => {
      bytes += chunk.length
      if (bytes <= mostBytes) chunks.push(chunk)
      else if (bytes <= mostHeard) chunks.length = 0
      else giveUp()
    })
    req.on('end', () => resolve(bytes > mostBytes ? TOO_LONG : Buffer.concat(chunks).toString('utf8')))
    req.on('error', () => resolve(undefined))
  })
}

function parsed(text: string): unknown {
  const { depth, values, fields } = extentOf(text)
  if (values > MOST_VALUES || fields > MOST_FIELDS) throw tooMuch()
  if (depth > DEEPEST) return {}
  const body = readJson(text)
  const { lines, items }: Record<string, unknown> = Object(body)
  if ([lines, items].some((sent) => Array.isArray(sent) && sent.length > MOST_LINES)) throw tooMuch()
  return body
}

function readJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return {}
  }
}

const tooMuch = () =>
  new Refusal('يحتوي الطلب على بيانات أكثر مما يُعالج دفعة واحدة. قسّمه إلى أجزاء أصغر.', {
    status: 413,
    code: 'TOO_MUCH_AT_ONCE',
  })

/** No page sends lists in lists without end. Reading them would take seconds, in which nobody else is answered. */
const DEEPEST = 100

/**
 * A document is written in one piece, during which nobody else is answered: with so many lines that takes less than a
 * second. People write a hundredth of them.
 */
const MOST_LINES = 5000

/**
 * The longest document has fewer, also where it is edited and what its page had read of it goes along. Millions fit into a
 * body, and each of them takes its time.
 */
const MOST_VALUES = 200_000

/** So many fields one record has at most: no page sends a tenth of them. */
const MOST_FIELDS = 1000

/** How deep the lists and records of a JSON text lie in each other, how many values it has, and its largest record. */
function extentOf(text: string) {
  const extent = { depth: 0, values: 1, fields: 0 }
  /** The fields of each record that is open. */
  const open: number[] = []
  for (let at = 0; at < text.length; at++) {
    const mark = text[at]
    if (mark === '"') at = endOfQuoted(text, at)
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

/** Where the quotation ends that begins at a place. To search a long text is far faster than to look at each letter. */
function endOfQuoted(text: string, start: number): number {
  for (let end = text.indexOf('"', start + 1); end > 0; end = text.indexOf('"', end + 1)) {
    let before = end
    while (text[before - 1] === '\\') before--
    if ((end - before) % 2 === 0) return end
  }
  return text.length
}
