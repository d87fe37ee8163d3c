import { sum } from '../../core/aggregates.ts'
import { round } from '../../core/numbers.ts'
import { db } from '../db/connections.ts'
import { ensureAccount } from '../ledger/chart/guaranteed.ts'
import type { GuaranteedCode } from '../ledger/chart/guaranteedChart.ts'
import { getFiscalYear } from '../ledger/fiscal/context.ts'
import { periodsOfYear } from '../ledger/fiscal/periods.ts'
import { assertOpenFor } from '../ledger/fiscal/postingGate.ts'
import { generateCountedEntryNumber } from '../ledger/journal/numbers.ts'
import { insertEntry, type JournalEntry, type NewLine } from '../ledger/journal/writer.ts'
import './documentKinds.ts'
import { isMadeHere } from './products/madeCosts.ts'
import { knownUser } from './writer.ts'

export type EntryPlace = Pick<JournalEntry, 'date' | 'fiscal_year_id' | 'period_id'>

export interface CostChange {
  companyId: string
  userId?: string | null
  /** The day of whatever has changed the cost, and the year whose goods are meant, if the company has any. */
  day: string
  yearId: string | undefined
  /** What the goods in stock are worth more than their accounts say. */
  accounts: readonly { accountId: string; amount: number }[]
  /** What else they are worth, and against which accounts, as their document has said. */
  differences: readonly NewLine[]
  /** The products behind that, and how much each of them has gained without having moved. */
  goods: readonly { productId: string; gain: number }[]
  /** Where the entry of the document stands, if there is one. */
  place: EntryPlace | undefined
  /** Whether goods have moved. Their document has been asked already whether its day is open. */
  isMoved: boolean
  decimals: number
}

/** Against which account goods gain and lose: those that are bought, and those that are made here. */
const AGAINST = { bought: '311006', made: '5030' } as const satisfies Record<string, GuaranteedCode>

/** Brings inventory accounts to what their goods are worth. */
export function bookCostChange(change: CostChange): void {
  const { companyId, userId, accounts, differences, goods, decimals } = change
  const gaining = goods.filter(({ gain }) => round(gain, decimals))
  const meant = gaining.length > 0 ? gaining : goods
  const [main] = meant.toSorted((one, other) => Math.abs(other.gain) - Math.abs(one.gain))
  const total = sum(accounts, 'amount', decimals)
  const what = total ? 'فرق تقييم مخزون' : 'نقل قيمة مخزون بين المستودعات:'
  const memo = `${what} ${nameOf(main?.productId)}${meant.length > 1 ? ' وأصناف أخرى' : ''}`.trim()
  const made = gainOfMade(change, total)
  const against = { made, bought: round(total - made, decimals) }
  const lines = accounts.map(({ accountId, amount }) => lineOf(accountId, amount, memo))
  for (const [kind, amount] of Object.entries(against))
    if (amount)
      lines.push(lineOf(ensureAccount(companyId, AGAINST[kind as keyof typeof AGAINST]).id, -amount, memo))
  lines.push(...differences)
  const writtenBy = knownUser(userId) ?? null
  insertEntry(
    {
      ...(change.place ?? placeToday(change)),
      company_id: companyId,
      entry_number: generateCountedEntryNumber(companyId, 'JE-COST-'),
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

/** As much of the gain as what is made here has brought. Fractions go with whatever there is. */
function gainOfMade({ companyId, goods, decimals }: CostChange, total: number): number {
  const made = goods.filter(({ productId }) => isMadeHere(companyId, productId))
  return made.length === goods.length ? total : sum(made, 'gain', decimals)
}

function nameOf(productId: string | undefined): string {
  return db.get<{ name: string }>('SELECT name FROM products WHERE id = ?', productId)?.name ?? ''
}

export const lineOf = (account_id: string, amount: number, memo: string): NewLine =>
  amount > 0 ? { account_id, debit: amount, memo } : { account_id, credit: -amount, memo }

/**
 * Notes how much more the sold goods of a product have cost than their moves say, on the day on which the ledger books it. A
 * closed month keeps the profit that was reported.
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

/** The day, or the nearest one of a year: January may still work on the old one. */
export function dayInYear(companyId: string, yearId: string | undefined, day: string): string {
  const year = yearId ? getFiscalYear(companyId, yearId) : undefined
  if (!year) return day
  return day < year.start_date ? year.start_date : day > year.end_date ? year.end_date : day
}

function placeToday({ companyId, day, yearId, isMoved }: CostChange): EntryPlace {
  const date = dayInYear(companyId, yearId, day)
  if (isMoved) return { date, fiscal_year_id: yearId ?? null, period_id: null }
  const { fiscalYear, period } = assertOpenFor({ companyId, clientLocalDate: day }, 'COST_CHANGE', date)
  return { date, fiscal_year_id: fiscalYear?.id ?? null, period_id: period?.id ?? null }
}

/** The latest day of a year that is still open, not after another one if there is any; a closed month has been reported. */
export function openPlaceIn(companyId: string, yearId: string, day: string): EntryPlace | undefined {
  const year = getFiscalYear(companyId, yearId)
  const open = periodsOfYear(yearId).filter(({ status }) => status === 'OPEN')
  const period = open.findLast(({ start_date }) => start_date <= day) ?? open[0]
  if (!year || year.is_closed || !period) return undefined
  const { id, start_date, end_date } = period
  const date = day < start_date ? start_date : day > end_date ? end_date : day
  return { date, fiscal_year_id: yearId, period_id: id }
}
