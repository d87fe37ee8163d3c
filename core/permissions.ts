/** The parts of a signed-in user on which permission checks depend. */
export interface Rights {
  user: { is_super_admin?: unknown }
  roles: readonly { code: string }[]
  permissions: readonly string[]
}

/** Platform administrators and users with the company's administrator role pass every permission check. */
export function isCompanyAdmin(user: Rights['user'], roles: Rights['roles']): boolean {
  return Boolean(user.is_super_admin) || roles.some((role) => role.code === 'COMPANY_ADMIN')
}

export function hasAnyKey({ user, roles, permissions }: Rights, keys: readonly string[]): boolean {
  return isCompanyAdmin(user, roles) || keys.some((key) => permissions.includes(key))
}

/** One of the roles or one of the keys is enough. */
export function hasRoleOrKey(rights: Rights, roles: readonly string[], keys: readonly string[]): boolean {
  return hasAnyKey(rights, keys) || rights.roles.some(({ code }) => roles.includes(code))
}

/**
 * Rights of which any one opens a list to choose from. Reports and payment vouchers belong to a year. Warehouse documents,
 * reports and the forms of sales, purchases and production need a warehouse.
 */
export const CHOOSING_KEYS = {
  years: [
    'accounting.account.view',
    'accounting.journal.view',
    'accounting.report.view',
    'sales.customer.view',
    'sales.invoice.view',
    'inventory.product.view',
    'sales.collection.view',
    'purchasing.invoice.post',
    'purchasing.invoice.cancel',
  ],
  warehouses: [
    'inventory.warehouse.view',
    'inventory.product.view',
    'inventory.receipt.view',
    'accounting.report.view',
    'manufacturing.order.create',
  ],
} as const

/** Whether the user may reopen closed accounting periods. */
export function isPeriodAdministrator(rights: Rights): boolean {
  const hasRole = rights.roles.some(({ code }) => code === 'GENERAL_MANAGER' || code === 'SUPER_ADMIN')
  return hasRole || hasAnyKey(rights, ['ACCOUNTING_MANAGE_PERIODS'])
}
