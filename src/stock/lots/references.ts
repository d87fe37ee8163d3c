import { requireOwned } from '../../db/owned.ts'

/** The records that goods may name, and what is said where the company has none with that id. */
const MISSING = {
  warehouses: 'المستودع المحدد غير موجود.',
  suppliers: 'المورد المحدد غير موجود.',
  customers: 'العميل المحدد غير موجود.',
  production_orders: 'أمر الإنتاج المحدد غير موجود.',
} as const

/** The id of a record of the company that a request may name, or null where it names none. */
export const namedId = (companyId: string, table: keyof typeof MISSING, id: unknown): string | null =>
  id ? requireOwned<{ id: string }>(table, companyId, id, MISSING[table]).id : null
