import { type ProtectedAct, requireApproval } from '../access/approval.ts'
import { db } from '../db/connections.ts'
import { checkHrPermission, type HrOperation } from '../hr/access.ts'
import type { Ctx } from '../http/context.ts'

interface OperationChecks {
  /** The operation whose rights are required. */
  operation: HrOperation
  /** The action that a manager has to approve, if any. */
  approval?: ProtectedAct
}

/** The user's name as it is stored in records. */
export const actorName = ({ user }: Ctx): string => user.name || 'الإدارة'

/**
 * Runs an operation that changes pay: checks the rights and the approval, then does the work in one
 * transaction.
 */
export function hrOperation<T>(ctx: Ctx, { operation, approval }: OperationChecks, work: () => T): T {
  checkHrPermission(ctx, operation)
  if (approval) requireApproval(ctx, approval)
  return db.transaction(work)
}
