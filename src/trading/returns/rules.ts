import type { Account } from '../../ledger/chart/accounts.ts'
import type { DocumentLine } from '../entries.ts'
import type { SideName } from '../sides.ts'
import { PURCHASE_RETURNS } from './purchases.ts'
import type { ReturnAnswer, ReturnLineAnswer } from './reading.ts'
import { SALES_RETURNS } from './sales.ts'

/** The texts and steps in which returns of sales and of purchases differ. */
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
  /** The direction in which the goods move. */
  goods: 'IN' | 'OUT'
  /** Returns a function that gives the value of one base unit of a line. */
  unitCosts(returned: ReturnAnswer): (line: ReturnLineAnswer) => number
  /** All goods are booked on the inventory account of the return's warehouse. */
  entryLines(companyId: string, returned: ReturnAnswer, facts: ReturnFacts): DocumentLine[]
}

export interface ReturnFacts {
  partyAccount: Account
  warehouseId: string | undefined
  /** The value of the moved goods. */
  worth: number
}

export const RETURNS: Readonly<Record<SideName, ReturnRules>> = {
  sales: SALES_RETURNS,
  purchases: PURCHASE_RETURNS,
}
