/** Whatever a request has written, open pages hear of it. A service that records its act has told them already. */
import { announceBy } from '../audit/recorder.ts'
import { db } from '../db/connections.ts'
import type { Ctx } from './context.ts'
import { quietMs } from './events.ts'
import type { Guard } from './guards.ts'

const writtenSoFar = () => db.get<{ changes: number }>('SELECT total_changes() AS changes')?.changes

/** The room whose records a request may change. What only concerns its user himself lies in none. */
export const roomOf = (guards: readonly Guard[]): string | undefined => guards.find(({ room }) => room)?.room

export async function announcing(ctx: Ctx, guards: readonly Guard[], run: () => unknown): Promise<void> {
  const room = roomOf(guards)
  const companyId = ctx.session?.user.company_id
  if (ctx.method === 'GET' || !room || !companyId) {
    await run()
    return
  }
  const [begun, before] = [performance.now(), writtenSoFar()]
  await run()
  const isTold = quietMs(companyId) <= performance.now() - begun
  if (ctx.res.statusCode >= 400 || isTold || writtenSoFar() === before) return
  announceBy(ctx, { action: ctx.method, module: room.toUpperCase() })
}
