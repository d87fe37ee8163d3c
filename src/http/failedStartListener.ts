import type { RequestListener } from 'node:http'
import { isFromThisMachine } from '../access/installation.ts'
import { type FailedStart, failedStartPage } from './failedStartPage.ts'
import { SERVICE } from './otherServers.ts'

/** Returns a listener that responds to every request with the reason why the program cannot start. */
export function createFailedStartListener({ reason, lists }: FailedStart): RequestListener {
  return (req, res) => {
    const { url = '' } = req
    const isCall = url.startsWith('/api/')
    // The desktop program checks this address before it opens the page with the reason.
    res.writeHead(url === '/api/health' ? 200 : 503, {
      'Content-Type': isCall ? 'application/json' : 'text/html; charset=utf-8',
      'Cache-Control': 'no-store',
    })
    const answer = { success: false, message: reason, error: reason, data: { service: SERVICE } }
    res.end(
      isCall
        ? JSON.stringify(answer)
        : failedStartPage({ reason, lists: isFromThisMachine(req) ? lists : [] }),
    )
  }
}
