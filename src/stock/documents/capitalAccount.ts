import { db } from '../../db/connections.ts'
import { Refusal } from '../../http/refusal.ts'
import { type Account, getKnownAccount, insertAccount, KNOWN_CODE } from '../../ledger/chart/accounts.ts'
import { chosenAccount, postingAccounts } from './accounts.ts'

const SETTINGS = [
  'capital_account_id',
  'capital_account_code',
  'opening_balance_account_id',
  'inventory_opening_offset_account_id',
  'opening_equity_account',
]

const CAPITAL = '211000'

interface Search {
  /** SQL condition with one parameter. */
  where: string
  value: string
  /** The refusal if several accounts match. Without it, the next search is tried. */
  ambiguous?: string
}

/** Tried in this order, the most reliable search first. */
const SEARCHES: readonly Search[] = [
  { where: `${KNOWN_CODE('account')} = ?`, value: CAPITAL },
  {
    where: `${KNOWN_CODE('parent')} = ?`,
    value: CAPITAL,
    ambiguous:
      'توجد عدة حسابات فرعية لرأس المال بدليل الحسابات دون تحديد الحساب المعتمد. يرجى تحديد حساب رأس المال في إعدادات الشركة أو دليل الحسابات أولاً.',
  },
  {
    where: "account.type = 'EQUITY' AND (account.name_ar = ? OR account.name_en = 'Capital')",
    value: 'رأس المال',
    ambiguous:
      'توجد عدة حسابات باسم رأس المال بدليل الحسابات دون تحديد الحساب المعتمد. يرجى تحديد حساب رأس المال في إعدادات الشركة أولاً.',
  },
  // Charts of earlier versions.
  { where: `${KNOWN_CODE('account')} = ?`, value: '3010' },
  { where: `account.type = 'EQUITY' AND ${KNOWN_CODE('parent')} IN ('21', ?)`, value: '211' },
]

/**
 * The capital account. It is created only if the company has no equity account at all; if the right one is in doubt,
 * the user has to choose.
 */
export function resolveCapitalAccount(companyId: string): Account | undefined {
  const chosen = chosenAccount(companyId, SETTINGS)
  if (chosen) return chosen
  for (const { where, value, ambiguous } of SEARCHES) {
    const found = postingAccounts(companyId, where, value)
    if (found.length === 1) return found[0]
    if (found.length > 1 && ambiguous) throw accountNotChosen(ambiguous, found)
  }
  const hasEquity = db.get("SELECT 1 FROM accounts WHERE company_id = ? AND type = 'EQUITY'", companyId)
  return hasEquity ? undefined : db.transaction(() => makeCapitalAccount(companyId))
}

export function requireCapitalAccount(companyId: string): Account {
  const account = resolveCapitalAccount(companyId)
  if (account) return account
  throw accountNotChosen(
    'تعذر العثور على حساب رأس المال المعتمد بدليل الحسابات لقيد الرصيد الافتتاحي للمخزون. يرجى تهيئة وتحديد حساب رأس المال في دليل الحسابات أو إعدادات الشركة أولاً.',
    equityAccounts(companyId),
  )
}

const equityAccounts = (companyId: string): Account[] =>
  postingAccounts(companyId, 'account.type = ?', 'EQUITY')

/** An account to choose from in a form. */
export interface OfferedAccount {
  id: string
  name: string
}

const asOptions = (accounts: readonly Account[]): OfferedAccount[] =>
  accounts.map(({ id, code, name_ar }) => ({ id, name: `${code} - ${name_ar}` }))

/** All accounts that can be chosen as capital account. */
export const capitalAccounts = (companyId: string): OfferedAccount[] => asOptions(equityAccounts(companyId))

/** A refusal with the accounts that the form then offers to choose from. */
const accountNotChosen = (message: string, accounts: readonly Account[]): Refusal =>
  new Refusal(message, {
    code: 'NO_CAPITAL_ACCOUNT',
    remedy: { accounts: asOptions(accounts) },
  })

function makeCapitalAccount(companyId: string): Account {
  const equity = { type: 'EQUITY', category: 'EQUITY' } as const
  const parent =
    ['21', '2', '3'].map((code) => getKnownAccount(companyId, code)).find(Boolean) ??
    insertAccount(companyId, {
      ...equity,
      code: '21',
      name_ar: 'حقوق الملكية',
      name_en: 'Equity',
      is_parent: 1,
      is_posting: 0,
    })
  return insertAccount(companyId, {
    ...equity,
    code: CAPITAL,
    name_ar: 'رأس المال',
    name_en: 'Capital',
    parent_id: parent.id,
  })
}
