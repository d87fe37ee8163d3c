/** The stream on which the server tells of every change, and how the pages of a browser share it. */

/** The build of the pages and the database that the server has; whoever hears of others than his own is out of date. */
export interface ServerState {
  version: string
  database: string
}

/** What has come on the stream, or whether it is connected; null when the server has refused it for good. */
export type News = string | boolean | null | ServerState

/**
 * The server says every 25 seconds that it is there. Where a cable is pulled or a computer sleeps, nobody tells the
 * browser that the connection is gone.
 */
const LONGEST_SILENCE_MS = 60_000

/** Stays connected until it is closed, or refused by the server. */
export class EventStream {
  readonly address: string
  readonly #hear: (news: News) => void
  #source: EventSource
  #silence: ReturnType<typeof setTimeout> | undefined

  constructor(address: string, hear: (news: News) => void) {
    this.address = address
    this.#hear = hear
    this.#source = this.#connect()
  }

  get isOpen(): boolean {
    return this.#source.readyState === EventSource.OPEN
  }

  get isRefused(): boolean {
    return this.#source.readyState === EventSource.CLOSED
  }

  close(): void {
    clearTimeout(this.#silence)
    this.#source.close()
  }

  /** A connection that breaks off is made anew by the browser itself. */
  #connect(): EventSource {
    const source = new EventSource(this.address)
    source.onopen = () => this.#heard(true)
    source.onmessage = ({ data }) => this.#heard(data)
    source.addEventListener('alive', ({ data }) => {
      const [version = '', database = ''] = data.split(' ')
      this.#heard({ version, database })
    })
    source.onerror = () => this.#hear(source.readyState === EventSource.CLOSED ? null : false)
    this.#watch()
    return source
  }

  #heard(news: News): void {
    this.#watch()
    this.#hear(news)
  }

  #watch(): void {
    clearTimeout(this.#silence)
    this.#silence = setTimeout(() => this.#reconnect(), LONGEST_SILENCE_MS)
  }

  #reconnect(): void {
    if (this.isRefused) return
    this.#source.close()
    this.#hear(false)
    this.#source = this.#connect()
  }
}

/**
 * Runs in the worker of all open pages. A browser opens six connections to a server and no more: were each page to
 * keep one for its stream, nothing could be loaded or saved once there are six.
 */
export function serveAllPages(): void {
  const pages: MessagePort[] = []
  let stream: EventStream | undefined
  let alive: ServerState | undefined

  const tellAll = (news: News) => {
    if (!news) alive = undefined
    else if (typeof news === 'object') alive = news
    for (const page of pages) page.postMessage(news)
  }

  addEventListener('connect', (event) => {
    const page = (event as MessageEvent).ports[0] as MessagePort
    pages.push(page)
    page.onmessage = ({ data: address }) => {
      // With each sign-in comes another address. One that the server has refused is asked again for a new page.
      if (!stream || stream.isRefused || address !== stream.address) {
        stream?.close()
        // The database that the stream before has told of may have been replaced since.
        alive = undefined
        stream = new EventStream(address, tellAll)
        return
      }
      if (stream.isOpen) page.postMessage(true)
      if (alive) page.postMessage(alive)
    }
  })
}
