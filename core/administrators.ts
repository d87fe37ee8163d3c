/** As much of one of the platform's administrators as the tests of his rights look at. */
export interface Administrator {
  id?: string
  is_super_admin?: unknown
  is_primary_super_admin?: unknown
  company_access_scope?: string | null
  admin_permissions?: readonly string[]
  assigned_company_ids?: readonly string[]
}

export const PRIMARY_ADMIN_ID = 'user_superadmin'

/** The one who may do everything, and alone decides on the others. */
export const isPrimary = (user: Administrator | null | undefined): boolean =>
  Boolean(user && (user.is_primary_super_admin || user.id === PRIMARY_ADMIN_ID))

/** Whether an administrator was granted a key of the back office. */
export function hasPermission(user: Administrator | null | undefined, key: string): boolean {
  if (!user?.is_super_admin) return false
  return isPrimary(user) || Boolean(user.admin_permissions?.includes(key))
}

/** Whether an administrator may act on a company, or on what belongs to none. */
export function canAccessCompany(
  user: Administrator | null | undefined,
  companyId: string | null | undefined,
): boolean {
  if (!user?.is_super_admin) return false
  const reached = companyScope(user)
  return reached === null || !companyId || reached.includes(companyId)
}

/** The companies that an administrator may see; null stands for all of them. */
export function companyScope(user: Administrator): readonly string[] | null {
  if (isPrimary(user) || user.company_access_scope === 'ALL') return null
  return user.assigned_company_ids ?? []
}

/** A catalogue of the keys of the back office, as far as its keys are counted. */
interface Catalogue {
  categories: readonly { permissions?: readonly { is_restricted?: boolean }[] }[]
}

/** How many keys of the catalogue others than the primary administrator can hold. */
export const operationalCount = ({ categories }: Catalogue): number =>
  categories.flatMap(({ permissions = [] }) => permissions).filter((entry) => !entry.is_restricted).length
