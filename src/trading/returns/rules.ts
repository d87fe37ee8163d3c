import type { Account } from '../../ledger/chart/accounts.ts'
import type { DocumentLine } from '../entries.ts'
import type { SideName } from '../sides.ts'
import { PURCHASE_RETURNS } from './purchases.ts'
import type { ReturnAnswer, ReturnLineAnswer } from './reading.ts'
import { SALES_RETURNS } from './sales.ts'

/** What returns of sales and of purchases do differently: texts, and the few steps that are not the same. */
export interface ReturnRules {
  numberPrefix: string
  unnamedLine: string
  usualReason: string
  texts: {
    noLines: string
    noQuantity: string
    goodsMoved(number: string, invoiceNumber: string): string
    goodsMovedBack(number: string): string
    refunded(number: string): string
  }
  /** Which way the goods go. */
  goods: 'IN' | 'OUT'
  /** Says what the base unit of each line is worth in stock. */
  unitCosts(returned: ReturnAnswer): (line: ReturnLineAnswer) => number
  /** The warehouse is that of the return, whose account stands for all its goods. */
  entryLines(companyId: string, returned: ReturnAnswer, facts: ReturnFacts): DocumentLine[]
}

export interface ReturnFacts {
  partyAccount: Account
  warehouseId: string | undefined
  /** What the goods are worth that have moved. */
  worth: number
}

export const RETURNS: Readonly<Record<SideName, ReturnRules>> = {
  sales: SALES_RETURNS,
  purchases: PURCHASE_RETURNS,
}
