/** Describes accounts for users: nature, statement, and whether it is a main account. */
import type { Account } from '../../../../src/ledger/chart/accounts.ts'

/** `nature` and `statement` take precedence over the computed descriptions. */
export type Described = Pick<Account, 'code' | 'type'> &
  Partial<Pick<Account, 'known_as'>> & { nature?: string; statement?: string }

export const DEBIT = 'مدين'
export const CREDIT = 'دائن'
export const FINANCIAL_POSITION = 'المركز المالي'
export const INCOME = 'قائمة الدخل'
const MAIN = 'رئيسي'
const SUB = 'فرعي'

export const codeOf = ({ code }: Pick<Account, 'code'>): string => String(code ?? '').trim()

export function getAccountNature(account: Described): string {
  const code = account.known_as ?? codeOf(account)
  if (code === '311004' || code === '321004' || isDepreciation(code)) return CREDIT
  if (code === '411001') return DEBIT
  if (account.nature) return account.nature
  return ['LIABILITY', 'EQUITY', 'REVENUE'].includes(account.type) ? CREDIT : DEBIT
}

/** Older charts keep accumulated depreciation below 323, beside utilities (323000). */
const isDepreciation = (code: string): boolean => code.startsWith('32300') && code !== '323000'

export function getAccountStatement({ statement, type }: Described): string {
  return statement || (type === 'REVENUE' || type === 'EXPENSE' ? INCOME : FINANCIAL_POSITION)
}

/** Groups that are labelled as sub-accounts, because users regard them as single accounts. */
const SUB_CODES = '112000 122000 122001 211000 221000 231000 231001 233001 324000 324001 324002'.split(' ')
const MAIN_CODES = '111 123 223 232 235 412'.split(' ')

type Placed = Pick<Account, 'code' | 'is_parent' | 'is_posting'> &
  Partial<Pick<Account, 'known_as'>> & { children?: readonly unknown[] }

export function getAccountTypeDisplay(account: Placed): string {
  const code = account.known_as ?? codeOf(account)
  if (SUB_CODES.includes(code)) return SUB
  const isMain =
    MAIN_CODES.includes(code) || account.is_parent || !account.is_posting || account.children?.length
  return isMain ? MAIN : SUB
}
