/** Sends live events to open pages, as server-sent events. */
import type { ServerResponse } from 'node:http'
import { nowUtc } from '../../core/dates.ts'
import { databaseNumber } from '../db/databaseNumber.ts'
import { pageVersion } from './pageVersion.ts'

/**
 * An event for open pages. It only says that something has changed. The pages then request the new data
 * themselves, so that users only get what they may see.
 */
export interface LiveEvent {
  type: string
  /** The time of the change, by default now. */
  timestamp?: string
  /** The module whose data has changed. */
  module?: string | null
  action?: string
  entityType?: string
  companyId?: string | null
  message?: string
  /** Sent on subscribing: how long ago the company's last change was, in milliseconds. */
  quietMs?: number
  /** The file of a new backup. */
  path?: string
  checksum?: string
}

const HEARTBEAT_MS = 25_000

/**
 * A client with this much unread data is taken for asleep and disconnected. It subscribes again on waking.
 */
const MAX_UNREAD_BYTES = 1024 * 1024

interface Subscriber {
  /** Null for platform administrators. */
  companyId: string | null
  /** Whether the session that opened the stream is still valid. */
  isAllowed(): boolean
}

const streams = new Map<ServerResponse, Subscriber>()

/** The time of the last change event per company. Events for all companies are stored under null. */
const lastChangeAt = new Map<string | null, number>()

/** The time since the last change event that this company's pages have received. */
export const msSinceLastChange = (companyId: string | null): number =>
  performance.now() - Math.max(lastChangeAt.get(companyId) ?? 0, lastChangeAt.get(null) ?? 0)

// Network equipment drops idle connections, and pages reconnect if they receive nothing for a minute.
setInterval(sendHeartbeat, HEARTBEAT_MS).unref()

/** Turns the response into an event stream for the changes of a company. */
export function subscribe(
  res: ServerResponse,
  companyId: string | null,
  isAllowed: Subscriber['isAllowed'] = () => true,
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
  res.write(frameOf({ type: 'CONNECTED', companyId, quietMs: msSinceLastChange(companyId), message }))
  res.write(aliveFrame())
  streams.set(res, { companyId, isAllowed })
  const leave = () => streams.delete(res)
  res.on('close', leave).on('error', leave)
}

/** Sends an event to the open pages of a company, or to all pages if no company is given. */
export function broadcast(companyId: string | null | undefined, event: LiveEvent): void {
  // Pages ignore all other types.
  if (event.type === 'RECORD_MUTATED') lastChangeAt.set(companyId || null, performance.now())
  const frame = frameOf(event)
  streams.forEach((listener, res) => {
    if (!companyId || listener.companyId === companyId) send(res, frame)
  })
}

export function sendHeartbeat(): void {
  closeInvalidStreams()
  // Avoids a database query on servers without open pages, which would fail if the database is unreadable.
  if (streams.size === 0) return
  const frame = aliveFrame()
  for (const res of streams.keys()) send(res, frame)
}

/**
 * The heartbeat: the version of the pages and the number of the database. Pages that missed a restore or an
 * update notice it by these.
 */
const aliveFrame = (): string => `event: alive\ndata: ${pageVersion()} ${databaseNumber()}\n\n`

/** Closes streams whose session is no longer valid. */
export function closeInvalidStreams(): void {
  for (const [res, { isAllowed }] of streams) if (!isAllowed()) res.end()
}

/** Closes all streams when the server shuts down. Browsers subscribe again as soon as it is back. */
export function closeStreams(): void {
  for (const res of streams.keys()) res.end()
}

function send(res: ServerResponse, frame: string): void {
  if (res.writableLength > MAX_UNREAD_BYTES) res.destroy()
  else res.write(frame)
}

const frameOf = (event: LiveEvent): string =>
  `data: ${JSON.stringify({ ...event, timestamp: event.timestamp || nowUtc() })}\n\n`

export function getCompanyClientsCount(companyId: string | null | undefined): number {
  return companyId ? [...streams.values()].filter((listener) => listener.companyId === companyId).length : 0
}

export const getTotalClientsCount = (): number => streams.size
