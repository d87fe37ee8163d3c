import { hasRoleOrKey, type Rights } from '../../core/permissions.ts'
import type { PermissionKey } from '../db/permissionCatalogue.ts'
import type { FiscalFigures } from './figures.ts'

/** Numbers of records, by kind. */
export type Counts = Record<string, number>

interface CountGroup {
  role: string
  key: PermissionKey
  counts: (figures: FiscalFigures) => Counts
}

/** These roles see all groups. */
const ROLES_WITH_ALL_COUNTS = ['GENERAL_MANAGER', 'AUDITOR']

const GROUPS: readonly CountGroup[] = [
  {
    role: 'SALES',
    key: 'sales.customer.view',
    counts: ({ count, salesInvoices }) => ({ customers: count('customers'), salesInvoices: salesInvoices() }),
  },
  {
    role: 'PURCHASING',
    key: 'purchasing.supplier.view',
    counts: ({ count, purchaseInvoices }) => ({
      suppliers: count('suppliers'),
      purchaseInvoices: purchaseInvoices(),
    }),
  },
  {
    role: 'WAREHOUSE',
    key: 'inventory.product.view',
    counts: ({ count }) => ({ products: count('products'), warehouses: count('warehouses') }),
  },
  {
    role: 'ACCOUNTANT',
    key: 'accounting.journal.view',
    counts: ({ enteredByUsers }) => ({ journalEntries: enteredByUsers() }),
  },
  {
    role: 'HR',
    key: 'hr.employee.view',
    counts: ({ count }) => ({ employees: count('employees') }),
  },
]

export function getAuthorizedCounts(viewer: Rights, figures: FiscalFigures): Counts {
  const groups = GROUPS.filter(({ role, key }) =>
    hasRoleOrKey(viewer, [role, ...ROLES_WITH_ALL_COUNTS], [key]),
  )
  return Object.assign({}, ...groups.map(({ counts }) => counts(figures)))
}
