/** The stream of the server's events, which all pages of a browser share. */

/** The server's version and database. A page that knows other values is outdated. */
export interface ServerState {
  version: string
  database: string
}

/**
 * What the stream reports: an event as JSON text, whether the connection is open, the server's state, or null
 * if the connection was refused.
 */
export type StreamNews = string | boolean | null | ServerState

/**
 * The server sends its state every 25 seconds. After a longer silence the connection counts as lost, because
 * browsers don't notice a pulled cable or a sleeping computer.
 */
const MAX_SILENCE_MS = 60_000

/**
 * The delay before the first attempt after a refusal, and the longest one. It doubles each time, and a part of it is
 * random, so that not all computers return at once.
 */
const FIRST_RETRY_MS = 2000
const MAX_RETRY_DELAY_MS = 30_000

/** Reconnects until it is closed. */
export class EventStream {
  readonly address: string
  readonly #onNews: (news: StreamNews) => void
  #source: EventSource
  #reconnection: ReturnType<typeof setTimeout> | undefined
  /** The number of refusals since the connection was last open. */
  #refusals = 0

  constructor(address: string, onNews: (news: StreamNews) => void) {
    this.address = address
    this.#onNews = onNews
    this.#source = this.#connect()
  }

  get isOpen(): boolean {
    return this.#source.readyState === EventSource.OPEN
  }

  get isRefused(): boolean {
    return this.#source.readyState === EventSource.CLOSED
  }

  close(): void {
    clearTimeout(this.#reconnection)
    this.#source.close()
  }

  #connect(): EventSource {
    const source = new EventSource(this.address)
    source.onopen = () => this.#receive(true)
    source.onmessage = ({ data }) => this.#receive(data)
    source.addEventListener('alive', ({ data }) => {
      const [version = '', database = ''] = data.split(' ')
      this.#receive({ version, database })
    })
    source.onerror = () => {
      // Browsers reconnect after an interruption, but not after a refusal, even one by a proxy while the server is off.
      if (this.isRefused) this.#reconnectIn(this.#nextRetryDelay())
      this.#onNews(this.isRefused ? null : false)
    }
    this.#reconnectIn(MAX_SILENCE_MS)
    return source
  }

  #receive(news: StreamNews): void {
    this.#refusals = 0
    this.#reconnectIn(MAX_SILENCE_MS)
    this.#onNews(news)
  }

  #nextRetryDelay(): number {
    const longest = Math.min(FIRST_RETRY_MS * 2 ** this.#refusals++, MAX_RETRY_DELAY_MS)
    return longest * (0.5 + Math.random() / 2)
  }

  #reconnectIn(delayMs: number): void {
    clearTimeout(this.#reconnection)
    this.#reconnection = setTimeout(() => this.#reconnect(), delayMs)
  }

  #reconnect(): void {
    this.#source.close()
    this.#onNews(false)
    this.#source = this.#connect()
  }
}

/**
 * Runs in the worker shared by all pages. Browsers allow six connections to a server, so with a stream for
 * each page, six open pages could load nothing more.
 */
export function serveAllPages(): void {
  const pages: MessagePort[] = []
  let stream: EventStream | undefined
  let serverState: ServerState | undefined

  const broadcast = (news: StreamNews) => {
    if (!news) serverState = undefined
    else if (typeof news === 'object') serverState = news
    for (const page of pages) page.postMessage(news)
  }

  addEventListener('connect', (event) => {
    const page = (event as MessageEvent).ports[0] as MessagePort
    pages.push(page)
    page.onmessage = ({ data: address }) => {
      // The address contains the session token, so it changes with each sign-in. A refused stream is retried at once
      // when a page subscribes.
      if (!stream || stream.isRefused || address !== stream.address) {
        stream?.close()
        // The database may have been replaced since the previous stream reported it.
        serverState = undefined
        stream = new EventStream(address, broadcast)
        return
      }
      if (stream.isOpen) page.postMessage(true)
      if (serverState) page.postMessage(serverState)
    }
  })
}
