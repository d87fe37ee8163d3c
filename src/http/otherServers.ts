import { once } from 'node:events'
import type { get, IncomingMessage } from 'node:http'

/**
 * Requests a URL. Throws if the decompressed response is too long, because the other server is not trusted.
 */
export async function askServer(url: string, maxBytes: number, request: RequestInit): Promise<Response> {
  const { body, status, statusText, headers } = await fetch(url, request)
  const parts: Uint8Array[] = []
  let bytes = 0
  for await (const part of body ?? []) {
    bytes += part.length
    if (bytes > maxBytes) throw new Error(`The answer is longer than ${maxBytes} bytes.`)
    parts.push(part)
  }
  return new Response(bytes > 0 ? Buffer.concat(parts) : null, { status, statusText, headers })
}

/** The name by which this program identifies itself on the network. */
export const SERVICE = 'VUVIDAZUR AZE Local Engine'

const HEALTH = { maxBytes: 64 * 1024, timeoutMs: 2000 }

/** Tells what responds at an address: this program, another one, or nothing. */
export async function identifyServer(
  serverUrl: string,
  timeoutMs = HEALTH.timeoutMs,
): Promise<'program' | 'stranger' | undefined> {
  try {
    const text = await readHealth(serverUrl, AbortSignal.timeout(timeoutMs))
    return serviceIn(text) === SERVICE ? 'program' : 'stranger'
  } catch {
    return undefined
  }
}

/**
 * Does not use `fetch`, because that keeps the connection open: on Windows, Node crashes if
 * the process ends then.
 */
async function readHealth(serverUrl: string, signal: AbortSignal): Promise<string> {
  // Not imported, because that would extend the server's startup by a tenth. Workstations may reach
  // their server by HTTPS.
  const isEncrypted = /^https:/i.test(serverUrl)
  const client: { get: typeof get } = process.getBuiltinModule(isEncrypted ? 'node:https' : 'node:http')
  const request = client.get(`${serverUrl}/api/health`, { agent: false, signal })
  const [response] = (await once(request, 'response')) as [IncomingMessage]
  // Later errors are also thrown to the reader of the response.
  request.on('error', () => {})
  let text = ''
  for await (const part of response.setEncoding('utf8')) {
    text += part
    if (text.length > HEALTH.maxBytes) throw new Error(`The answer is longer than ${HEALTH.maxBytes} bytes.`)
  }
  return text
}

function serviceIn(text: string): unknown {
  try {
    return JSON.parse(text)?.data?.service
  } catch {
    return undefined
  }
}
