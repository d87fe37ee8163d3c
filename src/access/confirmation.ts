import { textOf } from '../../core/text.ts'
import { extractManagerApproval } from '../http/approval.ts'
import type { Ctx } from '../http/context.ts'
import { requireApproval } from './approval.ts'
import { generateConfirmationToken } from './confirmationToken.ts'
import type { Manager } from './managers.ts'

export interface Confirmation {
  authorized: true
  /**
   * Null if operations are not protected, or after the company's own password. Then there is no token either.
   */
  manager: Manager | null
  token: string | null
}

/** Lets a manager approve an operation in advance. The request that carries it out has to send the token. */
export function confirmManager(ctx: Ctx): Confirmation {
  const { action, entityType, entityId } = ctx.body
  const act = {
    action: textOf(action) || 'MANAGER_CONFIRMATION',
    entityType: textOf(entityType) || 'General',
    entityId: textOf(entityId) || null,
  }
  const approval = extractManagerApproval({ managerApproval: ctx.body }, ctx.req.headers)
  const { method, managerUser: manager } = requireApproval(ctx, act, undefined, approval)
  if (!manager) return { authorized: true, manager, token: null }
  // Return the old token: an approval that could renew itself would never expire.
  if (method === 'TOKEN') return { authorized: true, manager, token: textOf(approval.token) }
  const token = generateConfirmationToken({ companyId: ctx.user.company_id, managerUser: manager, ...act })
  return { authorized: true, manager, token }
}
