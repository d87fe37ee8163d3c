import { isPrimary } from '../../../core/administrators.ts'
import type { Ctx } from '../../http/context.ts'
import type { Route } from '../../http/routes.ts'
import { assertMayAccessCompany, forbidden, type OfficeRoute, officeRoute } from '../frame.ts'
import { getUserDetails, type PlatformUserDetails } from './directory.ts'

interface UserRoute<T> extends Omit<OfficeRoute<T>, 'run' | 'company'> {
  /** The refusal for administrators who may not access the user's company. */
  noAccess: string
  /**
   * If set, only the primary administrator may do this to an administrator's account; others get this
   * refusal.
   */
  deniedForAdministrators?: string
  run: (ctx: Ctx, user: PlatformUserDetails) => T | Promise<T>
}

/** A route for one user, who is loaded after the administrator's own permissions are checked. */
export function userRoute<T>(
  method: string,
  path: string,
  { noAccess, deniedForAdministrators, run, ...route }: UserRoute<T>,
): Route {
  const serve = (ctx: Ctx) => {
    const user = getUserDetails(ctx.params.id)
    assertMayAccessCompany(ctx, user.company_id, noAccess)
    if (deniedForAdministrators && user.is_super_admin && !isPrimary(ctx.user))
      throw forbidden(deniedForAdministrators)
    return run(ctx, user)
  }
  return officeRoute<T>(method, path, { ...(route as Omit<OfficeRoute<T>, 'run'>), run: serve })
}
