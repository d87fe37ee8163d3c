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
    const signal = AbortSignal.timeout(patienceMs)
    const response = await askServer(`${serverUrl}/api/health`, HEALTH.mostBytes, { signal })
    const { data } = (await response.json().catch(() => ({}))) as { data?: { service?: unknown } }
    return data?.service === SERVICE ? 'program' : 'stranger'
  } catch {
    return undefined
  }
}
