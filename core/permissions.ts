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

const WRITE_INVOICES = {
  sales: ['sales.invoice.create', 'sales.invoice.edit'],
  purchases: ['purchasing.invoice.create', 'purchasing.invoice.edit'],
} as const

/**
 * Rights of which any one opens a list to choose from. The first shows the list itself. The others belong to reports and
 * to forms that need the list; they do not show its costs and balances, see `hideFields`.
 */
export const CHOOSING_KEYS = {
  years: [
    'accounting.account.view',
    'accounting.journal.view',
    'accounting.journal.create',
    'accounting.report.view',
    'sales.customer.view',
    'sales.invoice.view',
    'inventory.product.view',
    'sales.collection.view',
    'purchasing.invoice.post',
    'purchasing.invoice.cancel',
  ],
  accounts: ['accounting.account.view', 'accounting.journal.create', 'accounting.journal.edit'],
  paymentAccounts: [
    'accounting.account.view',
    'accounting.journal.view',
    'accounting.journal.create',
    'sales.collection.create',
    'purchasing.invoice.post',
    ...WRITE_INVOICES.sales,
    ...WRITE_INVOICES.purchases,
  ],
  customers: [
    'sales.customer.view',
    'sales.collection.create',
    'accounting.journal.create',
    ...WRITE_INVOICES.sales,
  ],
  suppliers: [
    'purchasing.supplier.view',
    'purchasing.invoice.post',
    'accounting.journal.create',
    ...WRITE_INVOICES.purchases,
  ],
  products: [
    'inventory.product.view',
    'inventory.transfer.create',
    'manufacturing.bom.create',
    'manufacturing.bom.edit',
    ...WRITE_INVOICES.sales,
    ...WRITE_INVOICES.purchases,
  ],
  warehouses: [
    'inventory.warehouse.view',
    'inventory.product.view',
    'inventory.product.create',
    'inventory.receipt.view',
    'inventory.receipt.create',
    'inventory.transfer.create',
    'accounting.report.view',
    'manufacturing.order.create',
    ...WRITE_INVOICES.sales,
    ...WRITE_INVOICES.purchases,
  ],
  boms: ['manufacturing.bom.view', 'manufacturing.order.create'],
  employees: [
    'hr.employee.view',
    'hr.employee.create',
    'hr.attendance.create',
    'hr.attendance.edit',
    'hr.leave.create',
    'hr.leave.edit',
  ],
  departments: [
    'hr.department.view',
    'hr.employee.create',
    'hr.employee.edit',
    'hr.position.create',
    'hr.position.edit',
  ],
  positions: ['hr.position.view', 'hr.employee.create', 'hr.employee.edit'],
  shifts: [
    'hr.shift.view',
    'hr.employee.create',
    'hr.employee.edit',
    'hr.attendance.create',
    'hr.attendance.edit',
  ],
  leaveTypes: ['hr.leave.view', 'hr.leave.create', 'hr.leave.edit'],
} as const

/** Whether the user may reopen closed accounting periods. */
export function isPeriodAdministrator(rights: Rights): boolean {
  const hasRole = rights.roles.some(({ code }) => code === 'GENERAL_MANAGER' || code === 'SUPER_ADMIN')
  return hasRole || hasAnyKey(rights, ['ACCOUNTING_MANAGE_PERIODS'])
}
