import type { ServerResponse } from 'node:http'
import { nowUtc } from '../../core/dates.ts'

/** What pages are told: that something has changed, not what it is now. They fetch that themselves. */
export interface LiveEvent {
  type: string
  /** The instant of the change; now, unless it is given. */
  timestamp?: string
  [fact: string]: unknown
}

const HEARTBEAT_MS = 25_000

/** Whoever has left so much unread is asleep. His browser subscribes again when it wakes up. */
const MOST_UNREAD_BYTES = 1024 * 1024

/** The open streams with the company that each belongs to; the platform's administrators have none. */
const streams = new Map<ServerResponse, string | null>()

// Equipment on the way drops connections that are silent.
setInterval(sendHeartbeat, HEARTBEAT_MS).unref()

/** Turns an answer into a stream that tells of every change in a company, for as long as the page is open. */
export function subscribe(res: ServerResponse, companyId: string | null): void {
  res.writeHead(200, {
    'Content-Type': 'text/event-stream; charset=utf-8',
    'Cache-Control': 'no-cache, no-transform',
    Connection: 'keep-alive',
    'X-Accel-Buffering': 'no',
    'Access-Control-Allow-Origin': '*',
  })
  res.write(': connected\n\n')
  res.write(frameOf({ type: 'CONNECTED', companyId, message: 'متصل بشبكة VUVIDAZUR AZE المحلية بنجاح' }))
  streams.set(res, companyId)
  const leave = () => streams.delete(res)
  res.on('close', leave).on('error', leave)
}

/** Tells the open pages of one company, or those of everybody when none is named, of a change. */
export function broadcast(companyId: string | null | undefined, event: LiveEvent): void {
  const frame = frameOf(event)
  streams.forEach((subscriber, res) => {
    if (!companyId || subscriber === companyId) send(res, frame)
  })
}

export function sendHeartbeat(): void {
  for (const res of streams.keys()) send(res, ': heartbeat\n\n')
}

function send(res: ServerResponse, frame: string): void {
  if (res.writableLength > MOST_UNREAD_BYTES) res.destroy()
  else res.write(frame)
}

const frameOf = (event: LiveEvent): string =>
  `data: ${JSON.stringify({ ...event, timestamp: event.timestamp || nowUtc() })}\n\n`

export function getCompanyClientsCount(companyId: string | null | undefined): number {
  return companyId ? [...streams.values()].filter((subscriber) => subscriber === companyId).length : 0
}

export const getTotalClientsCount = (): number => streams.size
