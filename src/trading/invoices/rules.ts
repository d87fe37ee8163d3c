import type { CompanyLocalization } from '../../company/localization.ts'
import type { Ctx } from '../../http/context.ts'
import type { DocumentLine } from '../entries.ts'
import type { Invoice, InvoiceLine } from './invoices.ts'

/** Goods that go back to where they have come from. */
export interface GoodsBack {
  productId: string
  warehouseId: string | null
  quantity: number
  unitCost: number
  date: string
  /** The move by which they had come or gone. */
  undoes: string | undefined
}

/** What sales and purchase invoices do differently: texts, and the few steps that are not the same. */
export interface InvoiceRules {
  /** The names under which requests give the price of a unit. */
  rates: readonly string[]
  unnamedLine: string
  /** The setting with which numbers begin. */
  numberPrefix: keyof CompanyLocalization & `${string}Prefix`
  texts: {
    /** The warehouse, by what it does. */
    warehouse: string
    missing: string
    posted: string
    paidAtCreation(number: string): string
    paidAtPosting(number: string): string
    goodsVoided(number: string): string
    entryVoided(number: string): string
  }
  /** Moves the goods of an invoice that goes into the books. Gives what those that leave have cost. */
  moveGoods(ctx: Ctx, invoice: Invoice, lines: readonly InvoiceLine[]): number
  /** The goods of an invoice that move back when it is undone on a day. Their average cost follows. */
  goodsBack(ctx: Ctx, invoice: Invoice, day: string): GoodsBack[]
  entryLines(companyId: string, invoice: Invoice, cost: number): DocumentLine[]
}
