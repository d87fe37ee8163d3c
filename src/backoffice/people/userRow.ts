import { isPrimary } from '../../../core/administrators.ts'
import type { Ctx } from '../../http/context.ts'
import type { Row } from '../../http/routes.ts'
import { assertReached, forbidden, type OfficeRoute, officeRow } from '../frame.ts'
import { getUserDetails, type PlatformUserDetails } from './directory.ts'

interface UserRoute<T> extends Omit<OfficeRoute<T>, 'run' | 'company'> {
  /** What an administrator is told who does not reach the user's company. */
  outOfReach: string
  /** What all but the primary administrator are told of an account that is an administrator's. */
  ofAdministrator?: string
  run: (ctx: Ctx, user: PlatformUserDetails) => T | Promise<T>
}

/** Something that concerns one user. He is looked for when the administrator's own rights have been tested. */
export function userRow<T>(
  method: string,
  path: string,
  { outOfReach, ofAdministrator, run, ...route }: UserRoute<T>,
): Row {
  const serve = (ctx: Ctx) => {
    const user = getUserDetails(ctx.params.id)
    assertReached(ctx, user.company_id, outOfReach)
    if (ofAdministrator && user.is_super_admin && !isPrimary(ctx.user)) throw forbidden(ofAdministrator)
    return run(ctx, user)
  }
  return officeRow<T>(method, path, { ...(route as Omit<OfficeRoute<T>, 'run'>), run: serve })
}
