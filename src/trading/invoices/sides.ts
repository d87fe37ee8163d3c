import type { SideName } from '../sides.ts'
import { PURCHASE_INVOICES } from './purchases.ts'
import type { InvoiceRules } from './rules.ts'
import { SALES_INVOICES } from './sales.ts'

export const INVOICES: Readonly<Record<SideName, InvoiceRules>> = {
  sales: SALES_INVOICES,
  purchases: PURCHASE_INVOICES,
}
