import { originOf } from '../../addresses.ts'
import { isAnswering, requestServer, type ServerRequest } from '../serverRequests.ts'

export interface Reply {
  ok: boolean
  success?: boolean
  message?: string
  code?: string
  error?: unknown
  data?: Record<string, unknown>
}

const CHECK_TIMEOUT_MS = 3000

/**
 * Sends requests to the vendor's central server. Its address is read again for each request, because it can
 * change while the program runs.
 */
export class CentralServer {
  readonly #configured: () => string

  constructor(address: () => string) {
    this.#configured = address
  }

  get #address(): string {
    return this.#configured().replace(/\/+$/, '')
  }

  /** Rejects if there is no answer, or one that is no JSON. */
  async ask(path: string, request?: ServerRequest): Promise<Reply> {
    const response = await requestServer(this.#address + path, request)
    const answer: unknown = await response.json()
    return { ...(answer as Omit<Reply, 'ok'>), ok: response.ok }
  }

  isReachable(): Promise<boolean> {
    return isAnswering(this.#address, CHECK_TIMEOUT_MS)
  }

  isAt(url: string): boolean {
    return originOf(this.#address) === originOf(url)
  }
}
