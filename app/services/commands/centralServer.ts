import { originOf } from '../../addresses.ts'
import { type HostRequest, hostFetch, isAnswering } from '../hostFetch.ts'

/** What the central server says, in the envelope of all its answers. */
export interface Reply {
  ok: boolean
  success?: boolean
  message?: string
  code?: string
  error?: unknown
  data?: Record<string, unknown>
}

const LONGEST_CHECK_MS = 3000

/** Asks the maker's central server, whose address may change while the program runs. */
export class CentralServer {
  readonly #configured: () => string

  constructor(address: () => string) {
    this.#configured = address
  }

  get #address(): string {
    return this.#configured().replace(/\/+$/, '')
  }

  /** Raises an error if there is no answer, or one that cannot be read. */
  async ask(path: string, request?: HostRequest): Promise<Reply> {
    const response = await hostFetch(this.#address + path, request)
    const answer: unknown = await response.json()
    return { ...(answer as Omit<Reply, 'ok'>), ok: response.ok }
  }

  isReachable(): Promise<boolean> {
    return isAnswering(this.#address, LONGEST_CHECK_MS)
  }

  isAt(url: string): boolean {
    return originOf(this.#address) === originOf(url)
  }
}
