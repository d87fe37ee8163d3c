import { tolerances } from '../../core/invoice.ts'
import { round } from '../../core/numbers.ts'
import type { Side } from '../../core/statements.ts'
import type { Movement } from '../ledger/journal/scope.ts'
import type { Comparison } from './types.ts'

export const NOTHING: Movement = { debit: 0, credit: 0 }

/** A balance on the side where it is. */
export const splitSides = (netDebit: number): Movement => ({
  debit: Math.max(0, netDebit),
  credit: Math.max(0, -netDebit),
})

/** What a movement adds where one side counts up and the other down. */
export const onSide = (side: Side, { debit, credit }: Movement): number =>
  side === 'DEBIT' ? debit - credit : credit - debit

export const netDebit = (movement: Movement): number => onSide('DEBIT', movement)

export const add = (a: Movement, b: Movement): Movement => ({
  debit: a.debit + b.debit,
  credit: a.credit + b.credit,
})

export const rounded = ({ debit, credit }: Movement, places: number): Movement => ({
  debit: round(debit, places),
  credit: round(credit, places),
})

/** Sets what the ledger says against what the books beside it say. */
export function compareControl(ledger: number, books: number, places: number): Comparison {
  const difference = round(Math.abs(round(ledger, places) - round(books, places)), places)
  return { status: difference < tolerances(places).zero ? 'RECONCILED' : 'DISCREPANCY', difference }
}

/** An amount inside a sentence, such as "12.5 EGP". */
export const plainAmount = (amount: number, currency: string): string => `${amount} ${currency}`
