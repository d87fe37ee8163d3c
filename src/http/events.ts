import type { ServerResponse } from 'node:http'
import { nowUtc } from '../../core/dates.ts'
import { databaseNumber } from '../db/databaseNumber.ts'
import { pageVersion } from './pageVersion.ts'

/**
 * What pages are told: that something has changed, not what it is now. They fetch that themselves, and get only what
 * their user may see.
 */
export interface LiveEvent {
  type: string
  /** The instant of the change; now, unless it is given. */
  timestamp?: string
  /** The subject of what has changed. */
  module?: string | null
  action?: string
  entityType?: string
  companyId?: string | null
  message?: string
  /** For a new listener: how long ago there was a change of which he would have been told. */
  quietMs?: number
  /** Of a new backup. */
  path?: string
  checksum?: string
}

const HEARTBEAT_MS = 25_000

/** Whoever has left so much unread is asleep. His browser subscribes again when it wakes up. */
const MOST_UNREAD_BYTES = 1024 * 1024

interface Listener {
  /** The platform's administrators have none. */
  companyId: string | null
  /** Whether the session that opened the stream still stands. */
  isAllowed(): boolean
}

const streams = new Map<ServerResponse, Listener>()

/** When each company was last told of a change; what everybody is told stands under none. */
const lastTold = new Map<string | null, number>()

/** How long ago the pages of a company were last told of a change. */
export const quietMs = (companyId: string | null): number =>
  performance.now() - Math.max(lastTold.get(companyId) ?? 0, lastTold.get(null) ?? 0)

// Equipment on the way drops connections that are silent, and pages connect anew when they hear nothing for a minute.
setInterval(sendHeartbeat, HEARTBEAT_MS).unref()

/** Turns an answer into a stream that tells of every change in a company, as long as page and session are open. */
export function subscribe(
  res: ServerResponse,
  companyId: string | null,
  isAllowed: Listener['isAllowed'] = () => true,
): void {
  res.writeHead(200, {
    'Content-Type': 'text/event-stream; charset=utf-8',
    'Cache-Control': 'no-cache, no-transform',
    Connection: 'keep-alive',
    'X-Accel-Buffering': 'no',
    'Access-Control-Allow-Origin': '*',
  })
  res.write(': connected\n\n')
  const message = 'متصل بشبكة VUVIDAZUR AZE المحلية بنجاح'
  res.write(frameOf({ type: 'CONNECTED', companyId, quietMs: quietMs(companyId), message }))
  res.write(aliveFrame())
  streams.set(res, { companyId, isAllowed })
  const leave = () => streams.delete(res)
  res.on('close', leave).on('error', leave)
}

/** Tells the open pages of one company, or those of everybody when none is named, of a change. */
export function broadcast(companyId: string | null | undefined, event: LiveEvent): void {
  // Pages heed nothing else.
  if (event.type === 'RECORD_MUTATED') lastTold.set(companyId || null, performance.now())
  const frame = frameOf(event)
  streams.forEach((listener, res) => {
    if (!companyId || listener.companyId === companyId) send(res, frame)
  })
}

export function sendHeartbeat(): void {
  endStreams()
  // A database that cannot be read is no matter of a server that nobody listens to.
  if (streams.size === 0) return
  const frame = aliveFrame()
  for (const res of streams.keys()) send(res, frame)
}

/**
 * Says that the server is there, which build of the pages it has, and which database: whoever was away during a restore
 * learns of it as soon as he is back.
 */
const aliveFrame = (): string => `event: alive\ndata: ${pageVersion()} ${databaseNumber()}\n\n`

/** Ends the streams whose session, account or company has been ended. */
export function endStreams(): void {
  for (const [res, { isAllowed }] of streams) if (!isAllowed()) res.end()
}

/** Ends them all, since the server does. Browsers subscribe again when it is back. */
export function closeStreams(): void {
  for (const res of streams.keys()) res.end()
}

function send(res: ServerResponse, frame: string): void {
  if (res.writableLength > MOST_UNREAD_BYTES) res.destroy()
  else res.write(frame)
}

const frameOf = (event: LiveEvent): string =>
  `data: ${JSON.stringify({ ...event, timestamp: event.timestamp || nowUtc() })}\n\n`

export function getCompanyClientsCount(companyId: string | null | undefined): number {
  return companyId ? [...streams.values()].filter((listener) => listener.companyId === companyId).length : 0
}

export const getTotalClientsCount = (): number => streams.size
