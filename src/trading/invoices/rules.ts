/** What `sales.ts` and `purchases.ts` define for their invoices. */
import type { CompanyLocalization } from '../../company/localization.ts'
import type { Ctx } from '../../http/context.ts'
import type { DocumentLine } from '../entries.ts'
import type { Invoice, InvoiceLine } from './invoices.ts'

/** Goods that return to the warehouse, or to the supplier, when an invoice is undone. */
export interface GoodsBack {
  productId: string
  warehouseId: string | null
  quantity: number
  unitCost: number
  date: string
  /** The move to reverse. */
  undoes: string | undefined
}

/** The texts and steps in which sales and purchase invoices differ. */
export interface InvoiceRules {
  /** Names under which requests send the unit price. */
  priceFields: readonly string[]
  unnamedLine: string
  /** The setting with the prefix of invoice numbers. */
  numberPrefix: keyof CompanyLocalization & `${string}Prefix`
  texts: {
    /** What the form calls the warehouse. */
    warehouse: string
    missing: string
    posted: string
    paidAtCreation(number: string): string
    paidAtPosting(number: string): string
    goodsVoided(number: string): string
    entryVoided(number: string): string
  }
  /** Moves the goods of an invoice that is being posted. Returns the cost of the goods that leave. */
  moveGoods(ctx: Ctx, invoice: Invoice, lines: readonly InvoiceLine[]): number
  /** The goods to move back when an invoice is undone on `day`. */
  prepareGoodsToReturn(ctx: Ctx, invoice: Invoice, day: string): GoodsBack[]
  entryLines(companyId: string, invoice: Invoice, cost: number): DocumentLine[]
}
