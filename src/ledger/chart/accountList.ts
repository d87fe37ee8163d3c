import { groupDigits, round } from '../../../core/numbers.ts'
import { type CompanyLocalization, getCompanyLocalizationConfig } from '../../company/localization.ts'
import { db } from '../../db/connections.ts'
import { repeatedOpenings } from '../journal/repeatedOpenings.ts'
import { dateCondition, movementsByAccount, subtractMovements } from '../journal/scope.ts'
import { amountOnNormalSide } from '../journal/writer.ts'
import type { Account } from './accounts.ts'
import { AccountTree } from './accountTree.ts'
import { type Books, readBooks, repairOrWarn } from './balances.ts'
import { IS_INVENTORY_ACCOUNT } from './inventoryAccounts.ts'
import { completeChart } from './template.ts'

const NATURES = {
  DEBIT: { name: 'رصيد مدين', color: '#15803D', bg: '#F0FDF4', border: '#BBF7D0' },
  CREDIT: { name: 'رصيد دائن', color: '#DC2626', bg: '#FEF2F2', border: '#FECACA' },
  ZERO: { name: 'الرصيد', color: '#64748B', bg: '#F8FAFC', border: '#E2E8F0' },
}

/** An account with its balance in one year. Groups show the total of all their descendants. */
export interface AccountWithBalance extends Account {
  /**
   * Debit minus credit. `direct_net_debit` covers the account alone, `consolidated_net_debit` also its
   * descendants.
   */
  net_debit: number
  direct_net_debit: number
  consolidated_net_debit: number
  /** Absolute value. */
  current_balance: number
  balance_nature: keyof typeof NATURES
  balance_nature_ar: string
  balance_text: string
  balance_color: string
  balance_bg: string
  balance_border: string
  /** Whether warehouse documents post to the account. */
  keeps_goods: boolean
}

export interface AccountFilters {
  /** The effective year if missing; `ALL` for all years. */
  fiscalYearId?: string | null
  allYears?: boolean
}

export interface AccountNode extends Account {
  children: AccountNode[]
}

export function readAccounts(companyId: string): Account[] {
  return db.all('SELECT * FROM accounts WHERE company_id = ? ORDER BY code', companyId)
}

export function getAccountHierarchy(companyId: string): AccountNode[] {
  const tree = new AccountTree(readAccounts(companyId))
  const node = (account: Account): AccountNode => ({ ...account, children: tree.children(account).map(node) })
  return tree.roots.map(node)
}

/** The chart with balances at the end of a day, or current ones. Completes the chart first. */
export function getAccounts(
  companyId: string,
  asOfDate?: string | null,
  { fiscalYearId, allYears }: AccountFilters = {},
): AccountWithBalance[] {
  const yearId = allYears ? 'ALL' : (fiscalYearId ?? undefined)
  const day = asOfDate?.split('T', 1)[0]?.trim()
  const books = withoutRepeatedOpenings(companyId, readBooks(companyId, yearId, day), day)
  repairOrWarn('Completion of the chart', () => completeChart(companyId))

  const accounts = readAccounts(companyId)
  const tree = new AccountTree(accounts)
  const localization = getCompanyLocalizationConfig(companyId)
  const ofGoods = goodsAccounts(companyId)
  const direct = new Map(accounts.map((account) => [account, ownNetDebit(account, books)]))
  return accounts.map((account) => {
    const own = direct.get(account) ?? 0
    const whole = [...tree.branch(account)].reduce((sum, one) => sum + (direct.get(one) ?? 0), 0)
    return {
      ...account,
      ...shownBalance(account, account.is_posting ? own : whole, localization),
      direct_net_debit: round(own, localization.decimals),
      consolidated_net_debit: round(whole, localization.decimals),
      keeps_goods: ofGoods.has(account.id),
    }
  })
}

/** Over all years, subtracts opening entries that repeat the balances of earlier years. */
function withoutRepeatedOpenings(companyId: string, books: Books, day?: string): Books {
  const repeated = books.year ? undefined : repeatedOpenings(companyId)
  if (!repeated) return books
  return {
    ...books,
    movements: subtractMovements(books.movements, movementsByAccount(repeated, dateCondition('<=', day))),
  }
}

function goodsAccounts(companyId: string): ReadonlySet<string> {
  const accounts = db.all<Account>(
    `SELECT account.id FROM accounts account LEFT JOIN accounts parent ON parent.id = account.parent_id
     WHERE account.company_id = ? AND ${IS_INVENTORY_ACCOUNT}`,
    companyId,
  )
  return new Set(accounts.map(({ id }) => id))
}

function shownBalance({ type }: Account, netDebit: number, { currency, decimals }: CompanyLocalization) {
  const net = round(netDebit, decimals)
  const amount = Math.abs(net)
  const nature = net > 0 ? 'DEBIT' : net < 0 ? 'CREDIT' : 'ZERO'
  const { name, color, bg, border } = NATURES[nature]
  return {
    net_debit: net,
    balance: amountOnNormalSide(type, net, 0),
    current_balance: amount,
    balance_nature: nature,
    balance_nature_ar: name,
    balance_text: `${name}: ${currency} ${groupDigits(amount, decimals)}`,
    balance_color: color,
    balance_bg: bg,
    balance_border: border,
  } as const
}

/** Without a fiscal year, an account without movements shows the balance of its party. */
function ownNetDebit({ id, type }: Account, { movements, parties }: Books): number {
  const moved = movements.get(id)
  return moved ? moved.debit - moved.credit : amountOnNormalSide(type, parties.get(id) ?? 0, 0)
}
