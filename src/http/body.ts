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
  try {
    return JSON.parse(text)
  } catch {
    return {}
  }
}
