import type { IncomingMessage } from 'node:http'
import { Refusal } from './refusal.ts'

export interface BodyLimits {
  mostBytes: number
  mostMs: number
}

/**
 * The JSON that a request carries; an empty record when it carries none or no valid JSON. Undefined when the
 * body is beyond a limit, which ends the connection, or has broken off: half a request is never acted on.
 */
export async function parseRequestBody(req: IncomingMessage, limits: BodyLimits): Promise<unknown> {
  const text = await readText(req, limits)
  return text === undefined ? undefined : parsed(text)
}

function readText(req: IncomingMessage, { mostBytes, mostMs }: BodyLimits): Promise<string | undefined> {
  return new Promise((settle) => {
    const resolve = (text: string | undefined) => {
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
      else giveUp()
    })
    req.on('end', () => resolve(Buffer.concat(chunks).toString('utf8')))
    req.on('error', () => resolve(undefined))
  })
}

function parsed(text: string): unknown {
  const { depth, values, fields } = extentOf(text)
  if (values > MOST_VALUES || fields > MOST_FIELDS)
    throw new Refusal('يحتوي الطلب على بيانات أكثر مما يُعالج دفعة واحدة. قسّمه إلى أجزاء أصغر.', {
      status: 413,
      code: 'TOO_MUCH_AT_ONCE',
    })
  if (depth > DEEPEST) return {}
  try {
    return JSON.parse(text)
  } catch {
    return {}
  }
}

/** No page sends lists in lists without end. Reading them would take seconds, in which nobody else is answered. */
const DEEPEST = 100

/**
 * An invoice of ten thousand lines has fewer, also where it is edited and what its page had read of it goes along. Millions
 * fit into a body, and each of them takes its time.
 */
const MOST_VALUES = 200_000

/** So many fields one record has at most: no page sends a tenth of them. */
const MOST_FIELDS = 1000

/** How deep the lists and records of a JSON text lie in each other, how many values it has, and its largest record. */
function extentOf(text: string) {
  const extent = { depth: 0, values: 1, fields: 0 }
  /** The fields of each record that is open. */
  const open: number[] = []
  let isQuoted = false
  for (let at = 0; at < text.length; at++) {
    const mark = text[at]
    if (mark === '\\') at++
    else if (mark === '"') isQuoted = !isQuoted
    else if (isQuoted) continue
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
