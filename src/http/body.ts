import type { IncomingMessage } from 'node:http'

export interface BodyLimits {
  mostBytes: number
  mostMs: number
}

/**
 * The JSON that a request carries; an empty record when it carries none or no valid JSON. Undefined when the
 * body is beyond a limit, which ends the connection, or has broken off: half a request is never acted on.
 */
export function parseRequestBody(req: IncomingMessage, { mostBytes, mostMs }: BodyLimits): Promise<unknown> {
  return new Promise((settle) => {
    const resolve = (body: unknown) => {
      clearTimeout(timer)
      settle(body)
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
    req.on('end', () => resolve(parsed(Buffer.concat(chunks).toString('utf8'))))
    req.on('error', () => resolve(undefined))
  })
}

function parsed(text: string): unknown {
  if (isNestedDeeply(text)) return {}
  try {
    return JSON.parse(text)
  } catch {
    return {}
  }
}

/** No page sends lists in lists without end. Reading them would take seconds, in which nobody else is answered. */
const DEEPEST = 100

function isNestedDeeply(text: string): boolean {
  let depth = 0
  let isQuoted = false
  for (let at = 0; at < text.length; at++) {
    const mark = text[at]
    if (mark === '\\') at++
    else if (mark === '"') isQuoted = !isQuoted
    else if (isQuoted) continue
    else if (mark === '[' || mark === '{') depth++
    else if (mark === ']' || mark === '}') depth--
    if (depth > DEEPEST) return true
  }
  return false
}
