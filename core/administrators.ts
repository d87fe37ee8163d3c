/** The columns of a platform administrator that decide on his rights. */
export interface Administrator {
  id?: string
  is_super_admin?: unknown
  is_primary_super_admin?: unknown
  company_access_scope?: string | null
  admin_permissions?: readonly string[]
  assigned_company_ids?: readonly string[]
}

export const PRIMARY_ADMIN_ID = 'user_superadmin'

/** The primary administrator has every right, and only he manages the other administrators. */
export const isPrimary = (user: Administrator | null | undefined): boolean =>
  Boolean(user && (user.is_primary_super_admin || user.id === PRIMARY_ADMIN_ID))

export function hasPermission(user: Administrator | null | undefined, key: string): boolean {
  if (!user?.is_super_admin) return false
  return isPrimary(user) || Boolean(user.admin_permissions?.includes(key))
}

/** Whether an administrator may act on a company. Data without a company is open to every administrator. */
export function canAccessCompany(
  user: Administrator | null | undefined,
  companyId: string | null | undefined,
): boolean {
  if (!user?.is_super_admin) return false
  const reached = companiesInScope(user)
  return reached === null || !companyId || reached.includes(companyId)
}

/** The ids of the companies that an administrator may see; null means all. */
export function companiesInScope(user: Administrator): readonly string[] | null {
  if (isPrimary(user) || user.company_access_scope === 'ALL') return null
  return user.assigned_company_ids ?? []
}

interface Catalogue {
  categories: readonly { permissions?: readonly { is_restricted?: boolean }[] }[]
}

/**
 * The number of permissions that can be granted. Restricted ones are reserved for the primary administrator.
 */
export const countGrantable = ({ categories }: Catalogue): number =>
  categories.flatMap(({ permissions = [] }) => permissions).filter((entry) => !entry.is_restricted).length
