import type { IncomingMessage } from 'node:http'

const MOST_BYTES = 10 * 1024 * 1024

/**
 * The JSON that a request carries; an empty record when it carries none or no valid JSON. Undefined when the
 * body is beyond the limit, which ends the connection, or has broken off: half a request is never acted on.
 */
export function parseRequestBody(req: IncomingMessage): Promise<unknown> {
  return new Promise((resolve) => {
    const chunks: Buffer[] = []
    let bytes = 0
    req.on('data', (chunk: Buffer) => {
      bytes += chunk.length
      if (bytes <= MOST_BYTES) {
        chunks.push(chunk)
        return
      }
      req.destroy()
      resolve(undefined)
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
