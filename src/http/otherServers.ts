import { once } from 'node:events'
import type { get, IncomingMessage } from 'node:http'

/**
 * Asks another server for something. Whoever answers there may be anybody: one who says more than his callers could have
 * asked for is not heard to the end. What comes packed counts as it is unpacked.
 */
export async function askServer(url: string, mostBytes: number, request: RequestInit): Promise<Response> {
  const { body, status, statusText, headers } = await fetch(url, request)
  const parts: Uint8Array[] = []
  let bytes = 0
  for await (const part of body ?? []) {
    bytes += part.length
    if (bytes > mostBytes) throw new Error(`The answer is longer than ${mostBytes} bytes.`)
    parts.push(part)
  }
  return new Response(bytes > 0 ? Buffer.concat(parts) : null, { status, statusText, headers })
}

/** By which this program is known to others on the network. */
export const SERVICE = 'VUVIDAZUR AZE Local Engine'

const HEALTH = { mostBytes: 64 * 1024, timeoutMs: 2000 }

/** Who answers at an address: this program, another one, or nobody. */
export async function whoAnswers(
  serverUrl: string,
  patienceMs = HEALTH.timeoutMs,
): Promise<'program' | 'stranger' | undefined> {
  try {
    const text = await readHealth(serverUrl, AbortSignal.timeout(patienceMs))
    return serviceIn(text) === SERVICE ? 'program' : 'stranger'
  } catch {
    return undefined
  }
}

/**
 * Leaves no connection open, as `fetch` does: the caller may end right after the answer, and on Windows Node crashes while it
 * closes such a connection.
 */
async function readHealth(serverUrl: string, signal: AbortSignal): Promise<string> {
  // Imported, they would make the start of the server longer by a tenth. Workstations may reach theirs by HTTPS.
  const isEncrypted = /^https:/i.test(serverUrl)
  const client: { get: typeof get } = process.getBuiltinModule(isEncrypted ? 'node:https' : 'node:http')
  const request = client.get(`${serverUrl}/api/health`, { agent: false, signal })
  const [response] = (await once(request, 'response')) as [IncomingMessage]
  // Once there is a response, its reader gets the error as well.
  request.on('error', () => {})
  let text = ''
  for await (const part of response.setEncoding('utf8')) {
    text += part
    if (text.length > HEALTH.mostBytes)
      throw new Error(`The answer is longer than ${HEALTH.mostBytes} bytes.`)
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
