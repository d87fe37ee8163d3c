import type { CompanyLocalization } from '../../company/localization.ts'
import type { Ctx } from '../../http/context.ts'
import type { Product } from '../../stock/products/products.ts'
import type { DocumentLine } from '../entries.ts'
import type { Invoice, InvoiceLine } from './invoices.ts'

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
  /** What is to be done before the goods of an invoice move back on a day. */
  beforeGoodsBack?(ctx: Ctx, invoice: Invoice, day: string): void
  /** What the unit of a product is worth when it moves back. */
  unitCostBack(line: InvoiceLine, product: Product): number
  entryLines(companyId: string, invoice: Invoice, cost: number): DocumentLine[]
}
