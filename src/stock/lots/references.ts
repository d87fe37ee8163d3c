import { requireOwned } from '../../db/owned.ts'

/** Refusals by table, for an id that the company does not have. */
const MISSING = {
  warehouses: 'المستودع المحدد غير موجود.',
  suppliers: 'المورد المحدد غير موجود.',
  customers: 'العميل المحدد غير موجود.',
  production_orders: 'أمر الإنتاج المحدد غير موجود.',
} as const

/** Checks an optional id from a request. Returns null if none is given. */
export const namedId = (companyId: string, table: keyof typeof MISSING, id: unknown): string | null =>
  id ? requireOwned<{ id: string }>(table, companyId, id, MISSING[table]).id : null
