import type { IncomingMessage, RequestListener, ServerResponse } from 'node:http'
import type { Socket } from 'node:net'
import { extractToken } from '../access/authenticate.ts'
import { isSessionOpen } from '../access/sessions.ts'
import { parseRequestBody, TOO_LONG } from './body.ts'
import { Ctx } from './context.ts'
import { sendError, sendForbidden, sendJson } from './envelope.ts'
import { servePage } from './files.ts'
import { requireAuth } from './guards.ts'
import { serveInstaller } from './installer.ts'
import { isOwnOrigin, isSecure } from './origin.ts'
import { handleApiRequest } from './pipeline.ts'
import { Refusal } from './refusal.ts'
import type { Section } from './routes.ts'

const CROSS_ORIGIN = {
  'Access-Control-Allow-Methods': 'GET, POST, PUT, DELETE, OPTIONS',
  'Access-Control-Allow-Headers': [
    'Content-Type',
    'Authorization',
    'X-Requested-With',
    'X-Manager-Password',
    'X-Transaction-Password',
    'X-Client-Timezone',
    'X-Client-Device-Time',
    'X-Client-Local-Date',
  ].join(', '),
}

const SECURITY = {
  'X-Content-Type-Options': 'nosniff',
  'X-Frame-Options': 'SAMEORIGIN',
  'Referrer-Policy': 'strict-origin-when-cross-origin',
  'Permissions-Policy': 'camera=(), microphone=(), geolocation=()',
  'Content-Security-Policy': [
    "default-src 'self';",
    "script-src 'self' 'unsafe-inline' 'unsafe-eval';",
    "style-src 'self' 'unsafe-inline';",
    "font-src 'self' data:;",
    "img-src 'self' data: https:;",
    "connect-src 'self' http://localhost:* https:;",
    "frame-ancestors 'self';",
  ].join(' '),
}

/**
 * Limits for request bodies. Without a valid session only short bodies are accepted. Longer ones are still
 * received up to the usual size, because the session may just have expired, and the user must be told so.
 */
const WITH_SESSION = { maxBytes: 10 * 1024 * 1024, timeoutMs: 10 * 60_000 }
const WITHOUT_SESSION = { maxBytes: 64 * 1024, maxReceivedBytes: WITH_SESSION.maxBytes, timeoutMs: 30_000 }

/** A client that has not read any of its response after twice this time is disconnected. */
const UNREAD_TIMEOUT_MS = 15_000

const WRITING_METHODS = ['POST', 'PUT', 'PATCH', 'DELETE']

/** The request listener for API requests, pages and files. */
export function createFront(sections: readonly Section[], unreadMs = UNREAD_TIMEOUT_MS): RequestListener {
  return async (req, res) => {
    if (!(await waitForTurn(req, res))) return
    res.setTimeout(unreadMs, () => res.writableLength > 0 && res.destroy())
    setHeaders(req, res)
    if (req.method === 'OPTIONS') {
      res.writeHead(204).end()
      return
    }
    try {
      await answer(sections, req, res)
    } catch (error) {
      if (error instanceof Refusal && !res.headersSent) {
        sendError(res, error.message, error.status, error.code)
        return
      }
      console.error('Server error handling request:', error)
      if (res.headersSent) res.destroy()
      else
        sendJson(
          res,
          500,
          { success: false, message: 'Internal server error occurred.' },
          { 'Content-Type': 'application/json' },
        )
    }
  }
}

/** The response in progress on each connection, and whether another request is waiting for it. */
const connections = new WeakMap<Socket, { response: ServerResponse; hasNextRequest: boolean }>()

/**
 * Processes one request at a time per connection, because thousands of pipelined requests would fill the
 * memory. One further request may wait, since a client can see the end of a response before the server does.
 * If a third one arrives, the connection is closed. After waiting, other connections get their turn first.
 */
async function waitForTurn({ socket }: IncomingMessage, res: ServerResponse): Promise<boolean> {
  const before = connections.get(socket)
  if (before && (before.hasNextRequest || !before.response.closed)) {
    if (before.hasNextRequest) socket.destroy()
    if (socket.destroyed) return false
    before.hasNextRequest = true
    await new Promise((resolve) => before.response.once('close', resolve))
    await new Promise(setImmediate)
  }
  connections.set(socket, { response: res, hasNextRequest: false })
  return !socket.destroyed
}

async function answer(
  sections: readonly Section[],
  req: IncomingMessage,
  res: ServerResponse,
): Promise<void> {
  // Proxies may send an absolute URL.
  const target = (req.url ?? '/').replace(/^https?:\/\/[^/?]*/i, '')
  const mark = target.indexOf('?')
  const path = mark < 0 ? target : target.slice(0, mark)
  const query = new URLSearchParams(mark < 0 ? '' : target.slice(mark + 1))
  if (await serveInstaller(req, res, path, query)) return
  if (!path.startsWith('/api/')) {
    await servePage(res, path)
    return
  }
  const isWriting = WRITING_METHODS.includes(req.method ?? '')
  // Browsers send the origin of the page. Programs send none and are accepted.
  if (isWriting && !isOwnOrigin(req)) {
    sendForbidden(res, 'رُفض الطلب: صدر من صفحة لا تتبع هذا الخادم.', { code: 'FOREIGN_ORIGIN' })
    return
  }
  const body = isWriting
    ? await parseRequestBody(req, hasSession(req, path) ? WITH_SESSION : WITHOUT_SESSION)
    : {}
  if (body === undefined) return
  const ctx = new Ctx({ req, res, path, query, body })
  if (body === TOO_LONG) requireAuth(ctx)
  else await handleApiRequest(sections, ctx)
}

function hasSession(req: IncomingMessage, path: string): boolean {
  try {
    return isSessionOpen(extractToken(req, path, {}))
  } catch {
    // An invalid token counts as none. The request itself is processed as usual.
    return false
  }
}

function setHeaders(req: IncomingMessage, res: ServerResponse): void {
  const { origin } = req.headers
  res.setHeader('Access-Control-Allow-Origin', origin ?? '*')
  if (origin && isOwnOrigin(req)) res.setHeader('Access-Control-Allow-Credentials', 'true')
  for (const [name, value] of CONSTANT_HEADERS) res.setHeader(name, value)
  if (isSecure(req)) res.setHeader('Strict-Transport-Security', 'max-age=31536000; includeSubDomains')
}

const CONSTANT_HEADERS = Object.entries({ ...CROSS_ORIGIN, ...SECURITY })
