/**
 * Notifies open pages of every request that has written to the database. If the service has already sent an
 * event, nothing more is sent.
 */
import { announceBy } from '../audit/recorder.ts'
import { db } from '../db/connections.ts'
import type { Ctx } from './context.ts'
import { msSinceLastChange } from './events.ts'
import type { Guard } from './guards.ts'

const countWrites = () => db.get<{ changes: number }>('SELECT total_changes() AS changes')?.changes

/**
 * The module whose records a request may change. Undefined for requests that only concern
 * the user's own account.
 */
export const moduleOf = (guards: readonly Guard[]): string | undefined =>
  guards.find((guard) => guard.module)?.module

export async function announceChanges(ctx: Ctx, guards: readonly Guard[], run: () => unknown): Promise<void> {
  const module = moduleOf(guards)
  const companyId = ctx.session?.user.company_id
  if (ctx.method === 'GET' || !module || !companyId) {
    await run()
    return
  }
  const begun = performance.now()
  const before = countWrites()
  await run()
  const wasAnnounced = msSinceLastChange(companyId) <= performance.now() - begun
  if (ctx.res.statusCode >= 400 || wasAnnounced || countWrites() === before) return
  announceBy(ctx, { action: ctx.method, module: module.toUpperCase() })
}
