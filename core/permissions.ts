/** As much of a signed-in user as the tests of rights look at. */
export interface Rights {
  user: { is_super_admin?: unknown }
  roles: readonly { code: string }[]
  permissions: readonly string[]
}

/** Platform administrators, and whoever holds the company's administrator role. They pass every test of keys. */
export function isCompanyAdmin(user: Rights['user'], roles: Rights['roles']): boolean {
  return Boolean(user.is_super_admin) || roles.some((role) => role.code === 'COMPANY_ADMIN')
}

/** Whether somebody may do what any one of the keys allows. */
export function hasAnyKey({ user, roles, permissions }: Rights, keys: readonly string[]): boolean {
  return isCompanyAdmin(user, roles) || keys.some((key) => permissions.includes(key))
}

/** Whether somebody is let in by any one of the roles or keys. */
export function hasRoleOrKey(rights: Rights, roles: readonly string[], keys: readonly string[]): boolean {
  return hasAnyKey(rights, keys) || rights.roles.some(({ code }) => roles.includes(code))
}

/** Whoever may open accounting periods again that have been closed. */
export function isPeriodAdministrator(rights: Rights): boolean {
  const leads = rights.roles.some(({ code }) => code === 'GENERAL_MANAGER' || code === 'SUPER_ADMIN')
  return leads || hasAnyKey(rights, ['ACCOUNTING_MANAGE_PERIODS'])
}
