/**
 * Which rights allow reading each list that screens and dialogs choose from. The server has the same rules.
 */
import { CHOOSING_KEYS } from '../../core/permissions.ts'
import { ROLE_MATRIX_RESOURCES } from '../../core/roles.ts'
import type { PermissionKey } from '../../src/db/permissionCatalogue.ts'
import { hasPermission } from './session.ts'

/** Any of the rights suffices. Messages about a missing right name the first. */
export const LIST_RIGHTS: Readonly<Record<string, readonly PermissionKey[]>> = {
  accounts: CHOOSING_KEYS.accounts,
  'accounts/payment-eligible': CHOOSING_KEYS.paymentAccounts,
  'accounting-periods': CHOOSING_KEYS.years,
  'fiscal-years': CHOOSING_KEYS.years,
  customers: CHOOSING_KEYS.customers,
  suppliers: CHOOSING_KEYS.suppliers,
  products: CHOOSING_KEYS.products,
  warehouses: CHOOSING_KEYS.warehouses,
  boms: CHOOSING_KEYS.boms,
  employees: ['hr.employee.view'],
  'employees/choices': CHOOSING_KEYS.employees,
  departments: CHOOSING_KEYS.departments,
  positions: CHOOSING_KEYS.positions,
  'work-shifts': CHOOSING_KEYS.shifts,
  'leave-types': CHOOSING_KEYS.leaveTypes,
}

/** The right to add to each list, and whom to ask without it. */
const WHO_ADDS: Readonly<Record<'products' | 'customers' | 'suppliers', readonly [PermissionKey, string]>> = {
  products: ['inventory.product.create', 'اطلب إضافة الصنف من مدير الشركة أو أمين المستودعات.'],
  customers: ['sales.customer.create', 'اطلب إضافة العميل من مدير الشركة أو مسؤول المبيعات.'],
  suppliers: ['purchasing.supplier.create', 'اطلب إضافة المورد من مدير الشركة أو مسؤول المشتريات.'],
}

/**
 * The message for a search without results. Users who may not add to the list are told whom to ask, unless they may not
 * even see it: what they search for may exist.
 */
export function noMatchText(list: keyof typeof WHO_ADDS, text = 'لا توجد نتائج مطابقة'): string {
  const [key, whomToAsk] = WHO_ADDS[list]
  return missingRight(`tenant/${list}`) ?? (hasPermission(key) ? text : `${text}. ${whomToAsk}`)
}

/** The message that the user lacks rights to read some of the paths, or undefined if he has them all. */
export function missingRight(...paths: string[]): string | undefined {
  const missing = new Set(paths.map(missingResource).filter((name) => name !== undefined))
  if (missing.size === 0) return undefined
  const rights = [...missing].map((name) => `"عرض: ${name}"`).join(' و')
  return `تنقصك صلاحية ${rights}. اطلبها من مدير الشركة، ثم أعد تحميل الصفحة.`
}

/** The name of what the user may not see, or undefined if he may read the path. */
function missingResource(path: string): string | undefined {
  const keys = LIST_RIGHTS[path.replace(/^tenant\/|\?.*/g, '')] ?? []
  const [key] = keys
  if (!key || hasPermission(...keys)) return undefined
  const [, resource = ''] = key.split('.')
  return ROLE_MATRIX_RESOURCES[resource]?.ar ?? key
}
