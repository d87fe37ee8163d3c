/** What the central server says, in the envelope of all its answers. */
export interface Reply {
  ok: boolean
  success?: boolean
  message?: string
  code?: string
  error?: unknown
  data?: Record<string, unknown>
}

export const bearer = (token: string | null | undefined): Record<string, string> =>
  token ? { Authorization: `Bearer ${token}` } : {}

export interface Question {
  method?: 'GET' | 'POST'
  headers?: Record<string, string>
  body?: unknown
  timeoutMs?: number
}

/** Asks the maker's central server, whose address may change while the program runs. */
export class CentralServer {
  readonly #address: () => string

  constructor(address: () => string) {
    this.#address = address
  }

  /** Raises an error if there is no answer, or one that cannot be read. */
  async ask(path: string, { method, headers, body, timeoutMs }: Question = {}): Promise<Reply> {
    const response = await fetch(this.#address().replace(/\/+$/, '') + path, {
      method,
      headers: { 'Content-Type': 'application/json', ...headers },
      body: body === undefined ? undefined : JSON.stringify(body),
      signal: timeoutMs ? AbortSignal.timeout(timeoutMs) : undefined,
    })
    const answer: unknown = await response.json()
    return { ...(answer as Omit<Reply, 'ok'>), ok: response.ok }
  }

  async isReachable(): Promise<boolean> {
    try {
      await this.ask('/api/health', { timeoutMs: 3000 })
      return true
    } catch {
      return false
    }
  }

  isAt(url: string): boolean {
    const originOf = (address: string) => (URL.canParse(address) ? new URL(address).origin : address)
    return originOf(this.#address()) === originOf(url)
  }
}
