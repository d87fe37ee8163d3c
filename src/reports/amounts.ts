import { tolerances } from '../../core/invoice.ts'
import { round } from '../../core/numbers.ts'
import type { Side } from '../../core/statements.ts'
import type { Movement } from '../ledger/journal/scope.ts'
import type { Comparison } from './types.ts'

export const NO_MOVEMENT: Movement = { debit: 0, credit: 0 }

/** Puts a net balance on its side, debit or credit. */
export const splitSides = (netDebit: number): Movement => ({
  debit: Math.max(0, netDebit),
  credit: Math.max(0, -netDebit),
})

/** The net amount of a movement, positive on the given side. */
export const onSide = (side: Side, { debit, credit }: Movement): number =>
  side === 'DEBIT' ? debit - credit : credit - debit

export const netDebit = (movement: Movement): number => onSide('DEBIT', movement)

export const add = (a: Movement, b: Movement): Movement => ({
  debit: a.debit + b.debit,
  credit: a.credit + b.credit,
})

export const rounded = ({ debit, credit }: Movement, decimals: number): Movement => ({
  debit: round(debit, decimals),
  credit: round(credit, decimals),
})

/** Compares a balance of the ledger with that of other records. */
export function compareControl(ledger: number, books: number, decimals: number): Comparison {
  const difference = round(Math.abs(round(ledger, decimals) - round(books, decimals)), decimals)
  return { status: difference < tolerances(decimals).zero ? 'RECONCILED' : 'DISCREPANCY', difference }
}

/** An amount for use in a sentence, such as "12.5 EGP". */
export const plainAmount = (amount: number, currency: string): string => `${amount} ${currency}`
