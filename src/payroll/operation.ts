import { type ProtectedAct, requireApproval } from '../access/approval.ts'
import { db } from '../db/connections.ts'
import { checkHrPermission, type HrOperation } from '../hr/access.ts'
import type { Ctx } from '../http/context.ts'

interface Gate {
  /** Whose keys let somebody pass. */
  operation: HrOperation
  /** What a manager has to agree to, if it is anything. */
  approval?: ProtectedAct
}

/** How records name whoever has acted. */
export const actorName = ({ user }: Ctx): string => user.name || 'الإدارة'

/** The road of everything that changes pay: who may do it, who has agreed, and one transaction for all it writes. */
export function hrOperation<T>(ctx: Ctx, { operation, approval }: Gate, work: () => T): T {
  checkHrPermission(ctx, operation)
  if (approval) requireApproval(ctx, approval)
  return db.transaction(work)
}
