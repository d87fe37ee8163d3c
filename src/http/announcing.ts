/**
 * Notifies open pages of every request that has written to the database. If the service has already sent an
 * event, nothing more is sent.
 */
import { announceBy } from '../audit/recorder.ts'
import { db } from '../db/connections.ts'
import type { Ctx } from './context.ts'
import { quietMs } from './events.ts'
import type { Guard } from './guards.ts'

const writtenSoFar = () => db.get<{ changes: number }>('SELECT total_changes() AS changes')?.changes

/**
 * The module whose records a request may change. Undefined for requests that only concern
 * the user's own account.
 */
export const roomOf = (guards: readonly Guard[]): string | undefined =>
  guards.find((guard) => guard.room)?.room

export async function announcing(ctx: Ctx, guards: readonly Guard[], run: () => unknown): Promise<void> {
  const room = roomOf(guards)
  const companyId = ctx.session?.user.company_id
  if (ctx.method === 'GET' || !room || !companyId) {
    await run()
    return
  }
  const begun = performance.now()
  const before = writtenSoFar()
  await run()
  const isTold = quietMs(companyId) <= performance.now() - begun
  if (ctx.res.statusCode >= 400 || isTold || writtenSoFar() === before) return
  announceBy(ctx, { action: ctx.method, module: room.toUpperCase() })
}
