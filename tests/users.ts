import { Socket } from 'node:net'
import { getUserSessionDetails, openSession } from '../src/access/sessions.ts'
import { Ctx } from '../src/http/context.ts'
import { ADMIN, TODAY } from './company.ts'

/**
 * Not imported, because an import would also load a WebSocket client, which takes a fifth of the time of most
 * test files.
 */
const { IncomingMessage, ServerResponse } = process.getBuiltinModule('node:http')

/** The context of a request by a signed-in user, for calling services directly. */
export function ctxOf(
  userId = ADMIN,
  body: Record<string, unknown> = {},
  params: Record<string, string> = {},
  query: Record<string, string> = {},
): Ctx {
  const req = new IncomingMessage(new Socket())
  const facts = { path: '/', body, query: new URLSearchParams(query) }
  const ctx = new Ctx({ req, res: new ServerResponse(req), ...facts })
  ctx.session = getUserSessionDetails(userId)
  ctx.params = { id: '', ...params }
  ctx.clientLocalDate = TODAY
  return ctx
}

/** Signs a user in and returns the session's token. */
export function signIn(userId: string): string {
  const details = getUserSessionDetails(userId)
  if (!details) throw new Error(`There is no user ${userId}.`)
  return openSession({ user: details.user, days: 1 }).token
}

const tokens = new Map<string, string>()

/** The token of a session that all tests of a file share. */
export function tokenOf(userId: string = ADMIN): string {
  const token = tokens.get(userId) ?? signIn(userId)
  tokens.set(userId, token)
  return token
}
