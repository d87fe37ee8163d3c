import { sum } from '../../core/aggregates.ts'
import { round } from '../../core/numbers.ts'
import { existingUserId } from '../company/users.ts'
import { db } from '../db/connections.ts'
import { ensureAccount } from '../ledger/chart/guaranteed.ts'
import type { GuaranteedCode } from '../ledger/chart/guaranteedChart.ts'
import { getFiscalYear } from '../ledger/fiscal/context.ts'
import { periodsOfYear } from '../ledger/fiscal/periods.ts'
import { assertOpenFor } from '../ledger/fiscal/postingGate.ts'
import { generatePrefixedEntryNumber } from '../ledger/journal/numbers.ts'
import { insertEntry, type JournalEntry, type NewLine } from '../ledger/journal/writer.ts'
import './documentKinds.ts'
import { hasActiveBill } from './products/activeBills.ts'

/*
 * Writes the journal entry for differences that `settlement.ts` has found between the stock and its inventory accounts.
 */

/** Date and period of a journal entry. */
export type EntryDay = Pick<JournalEntry, 'date' | 'fiscal_year_id' | 'period_id'>

export interface CostChange {
  companyId: string
  userId?: string | null
  /** The day of the change, and the fiscal year whose stock it concerns. */
  day: string
  yearId: string | undefined
  /** How much more the stock is worth than each inventory account says. */
  accounts: readonly { accountId: string; amount: number }[]
  /** Complete lines for differences that a document has explained. */
  differences: readonly NewLine[]
  /** The products concerned, and how much the value of each has changed beyond its moves. */
  goods: readonly { productId: string; gain: number }[]
  /** That of the document's own entry, if there is one. */
  entryDay: EntryDay | undefined
  /** Whether goods have moved. Then their document has already checked that its day is open. */
  isMoved: boolean
  decimals: number
}

/**
 * The other side of the entry: cost of goods sold for purchased goods, manufacturing variances for manufactured ones.
 */
const COUNTER_ACCOUNTS = { bought: '311006', made: '5030' } as const satisfies Record<string, GuaranteedCode>

/**
 * Books the difference between the value of the stock and its inventory accounts in one entry. `settlement.ts` computes
 * the amounts.
 */
export function bookCostChange(change: CostChange): void {
  const { companyId, userId, accounts, differences, goods, decimals } = change
  const gaining = goods.filter(({ gain }) => round(gain, decimals))
  const concerned = gaining.length > 0 ? gaining : goods
  const [main] = concerned.toSorted((one, other) => Math.abs(other.gain) - Math.abs(one.gain))
  const total = sum(accounts, 'amount', decimals)
  const what = total ? 'فرق تقييم مخزون' : 'نقل قيمة مخزون بين المستودعات:'
  const memo = `${what} ${nameOf(main?.productId)}${concerned.length > 1 ? ' وأصناف أخرى' : ''}`.trim()
  const made = gainOfMade(change, total)
  const against = { made, bought: round(total - made, decimals) }
  const lines = accounts.map(({ accountId, amount }) => entryLine(accountId, amount, memo))
  for (const [kind, amount] of Object.entries(against))
    if (amount)
      lines.push(
        entryLine(
          ensureAccount(companyId, COUNTER_ACCOUNTS[kind as keyof typeof COUNTER_ACCOUNTS]).id,
          -amount,
          memo,
        ),
      )
  lines.push(...differences)
  const writtenBy = existingUserId(userId) ?? null
  insertEntry(
    {
      ...(change.entryDay ?? openDayFor(change)),
      company_id: companyId,
      entry_number: generatePrefixedEntryNumber(companyId, 'JE-COST-'),
      description: lines[0]?.memo || memo,
      reference_type: 'COST_CHANGE',
      reference_id: main?.productId,
      created_by: writtenBy,
      posted_by: writtenBy,
    },
    lines,
    'je_cost_',
  )
}

/**
 * The share of manufactured products in the gain. Rounding differences stay with the purchased ones unless all are
 * manufactured.
 */
function gainOfMade({ companyId, goods, decimals }: CostChange, total: number): number {
  const made = goods.filter(({ productId }) => hasActiveBill(companyId, productId))
  return made.length === goods.length ? total : sum(made, 'gain', decimals)
}

function nameOf(productId: string | undefined): string {
  return db.get<{ name: string }>('SELECT name FROM products WHERE id = ?', productId)?.name ?? ''
}

export const entryLine = (account_id: string, amount: number, memo: string): NewLine =>
  amount > 0 ? { account_id, debit: amount, memo } : { account_id, credit: -amount, memo }

/**
 * Records how much more the sold goods of a product have cost than their moves say, on the day of the ledger entry. So
 * profit reports of closed months don't change.
 */
export const addSaleCost = (companyId: string, productId: string, day: string, amount: number): unknown =>
  db.run(
    `INSERT INTO sale_cost_changes (company_id, product_id, day, amount) VALUES (?, ?, ?, ?)
     ON CONFLICT DO UPDATE SET amount = amount + excluded.amount`,
    companyId,
    productId,
    day,
    amount,
  )

/** Moves a day into the fiscal year if it lies outside: in January, users may still work on the old year. */
export function dayInYear(companyId: string, yearId: string | undefined, day: string): string {
  const year = yearId ? getFiscalYear(companyId, yearId) : undefined
  if (!year) return day
  return day < year.start_date ? year.start_date : day > year.end_date ? year.end_date : day
}

function openDayFor({ companyId, day, yearId, isMoved }: CostChange): EntryDay {
  const date = dayInYear(companyId, yearId, day)
  if (isMoved) return { date, fiscal_year_id: yearId ?? null, period_id: null }
  const { fiscalYear, period } = assertOpenFor({ companyId, clientLocalDate: day }, 'COST_CHANGE', date)
  return { date, fiscal_year_id: fiscalYear?.id ?? null, period_id: period?.id ?? null }
}

/**
 * The latest open day of a fiscal year up to `day`, or its first open day after that. Undefined if no month is open.
 */
export function openDayIn(companyId: string, yearId: string, day: string): EntryDay | undefined {
  const year = getFiscalYear(companyId, yearId)
  const open = periodsOfYear(yearId).filter(({ status }) => status === 'OPEN')
  const period = open.findLast(({ start_date }) => start_date <= day) ?? open[0]
  if (!year || year.is_closed || !period) return undefined
  const { id, start_date, end_date } = period
  const date = day < start_date ? start_date : day > end_date ? end_date : day
  return { date, fiscal_year_id: yearId, period_id: id }
}
