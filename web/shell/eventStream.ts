/** The stream on which the server tells of every change, and how the pages of a browser share it. */

/** What has come on the stream, or whether it is connected; null when the server has refused it for good. */
export type News = string | boolean | null

/** The browser itself connects again when the connection is lost. */
export function openStream(address: string, hear: (news: News) => void): EventSource {
  const stream = new EventSource(address)
  stream.onopen = () => hear(true)
  stream.onerror = () => hear(stream.readyState === EventSource.CLOSED ? null : false)
  stream.onmessage = ({ data }) => hear(data)
  return stream
}

/**
 * Runs in the worker of all open pages. A browser opens six connections to a server and no more: were each page to
 * keep one for its stream, nothing could be loaded or saved once there are six.
 */
export function serveAllPages(): void {
  const pages: MessagePort[] = []
  let address = ''
  let stream: EventSource | undefined

  addEventListener('connect', (event) => {
    const page = (event as MessageEvent).ports[0] as MessagePort
    pages.push(page)
    page.onmessage = ({ data: wanted }) => {
      if (stream?.readyState === EventSource.OPEN) page.postMessage(true)
      // With each sign-in comes another address. One that the server has refused is asked again for a new page.
      if (wanted === address && stream?.readyState !== EventSource.CLOSED) return
      stream?.close()
      address = wanted
      stream = openStream(address, (news) => {
        for (const page of pages) page.postMessage(news)
      })
    }
  })
}
