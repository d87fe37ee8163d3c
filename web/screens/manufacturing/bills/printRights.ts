/** Whether the user may print bills of materials. */
import { hasRoleOrKey } from '../../../../core/permissions.ts'
import { session } from '../../../shell/session.ts'

function mayPrint(...keys: string[]): boolean {
  const { currentUser: user, currentRoles: roles, userPermissions: permissions } = session
  return user !== null && hasRoleOrKey({ user, roles, permissions }, ['GENERAL_MANAGER'], keys)
}

export const canUserPrintBomList = () => mayPrint('manufacturing.bom.print_list', 'manufacturing.bom.print')
export const canUserPrintBomDetails = () =>
  mayPrint('manufacturing.bom.print_details', 'manufacturing.bom.print')
