import { PAYMENT_METHODS, paymentMethodOf } from '../../../core/paymentMethods.ts'
import { getCompanyLocalizationConfig } from '../../company/localization.ts'
import { db } from '../../db/connections.ts'
import { Refusal } from '../../http/refusal.ts'
import { type Account, getAccount, getKnownAccount, getOrCreateAccount, knownCode } from './accounts.ts'
import { balanceIn, readBooks, repairOrWarn } from './balances.ts'
import { ensureChart } from './template.ts'

export interface PaymentAccount extends Account {
  /** Shown for an old document, but not available for new payments. */
  is_historical_only?: true
}

export interface OfferedPaymentAccount extends PaymentAccount {
  /** The payment methods for which forms propose this account. */
  proposed_for: string[]
}

/** The group of all cash and bank accounts. */
export function getRoot121Account(companyId: string): Account | undefined {
  return (
    getKnownAccount(companyId, '121') ??
    db.get<Account>(
      `SELECT * FROM accounts WHERE company_id = ? AND name_ar LIKE '%النقدية وما في حكمها%' ORDER BY code LIMIT 1`,
      companyId,
    )
  )
}

/** Cash and bank accounts by code, with their stored balances. */
export function paymentAccounts(companyId: string): Account[] {
  const root = getRoot121Account(companyId)
  return db.all<Account>(
    `WITH RECURSIVE money(id) AS (
       SELECT ? UNION SELECT child.id FROM accounts child JOIN money ON child.parent_id = money.id
     )
     SELECT accounts.* FROM money CROSS JOIN accounts USING (id)
     WHERE company_id = ? AND id <> ? AND is_posting = 1 AND is_parent = 0 AND is_active = 1 ORDER BY code`,
    root?.id,
    companyId,
    root?.id,
  )
}

/** Created only for companies that have no account to pay from or to. */
const FIRST_ACCOUNTS = {
  BANK: { code: '1020', name_ar: 'الحساب البنكي التجاري', type: 'ASSET', category: 'BANK' },
  CASH: { code: '1010', name_ar: 'الصندوق والخزينة', type: 'ASSET', category: 'CASH' },
} as const

/** The account for a payment if the request names none. */
export function choosePaymentAccount(companyId: string, method: unknown): Account {
  ensureChart(companyId)
  return (
    usualAccount(paymentAccounts(companyId), method) ??
    getOrCreateAccount(companyId, FIRST_ACCOUNTS[paymentMethodOf(method).account])
  )
}

/** The main cash box and bank account of the standard chart, and those of an older one. */
const MAIN_ACCOUNTS = ['121000', '121004', '1010', '1020']

/**
 * The account that is proposed for a payment method: the main cash box or bank account. If it is not in use, the first of the
 * company's own that is.
 */
function usualAccount<One extends Account>(accounts: readonly One[], method: unknown): One | undefined {
  const ofKind = accounts.filter(({ category }) => category === paymentMethodOf(method).account)
  const main = ofKind.filter((account) => MAIN_ACCOUNTS.includes(knownCode(account)))
  const own = ofKind.filter(({ known_as }) => known_as === '')
  return [...main, ...own].find(isInUse) ?? main[0] ?? ofKind[0] ?? accounts[0]
}

/** Whether it has an entry that was not undone. */
const isInUse = ({ id }: Account): boolean =>
  db.get(
    `SELECT 1 FROM journal_lines JOIN journal_entries entry ON entry.id = entry_id
     WHERE account_id = ? AND entry.status = 'POSTED' AND entry.reference_type IS NOT 'REVERSAL'`,
    id,
  ) !== undefined

/** The accounts that a payment form offers, and for which methods it proposes them. */
export function offeredPaymentAccounts(companyId: string, selectedId?: string): OfferedPaymentAccount[] {
  const accounts = getEligiblePaymentAccounts(companyId, selectedId)
  const available = accounts.filter(({ is_historical_only }) => !is_historical_only)
  const proposals = PAYMENT_METHODS.map(({ id }) => ({ id, account: usualAccount(available, id) }))
  return accounts.map((one) => ({
    ...one,
    proposed_for: proposals.filter(({ account }) => account === one).map(({ id }) => id),
  }))
}

/**
 * The payment accounts with current balances. If the selected account is no longer eligible, it comes first.
 */
export function getEligiblePaymentAccounts(companyId: string, selectedId?: string): PaymentAccount[] {
  repairOrWarn('Completion of the chart', () => ensureChart(companyId))
  const books = readBooks(companyId)
  const { decimals } = getCompanyLocalizationConfig(companyId)
  const current = (account: Account) => ({ ...account, balance: balanceIn(books, account, decimals) })
  const eligible = paymentAccounts(companyId).map(current)
  const stored = getAccount(companyId, selectedId)
  const selected = stored && current(stored)
  const isOffered = eligible.some(({ id }) => id === selected?.id)
  if (!selected || isOffered || !getRoot121Account(companyId)) return eligible
  const name_ar = `${selected.name_ar} (حساب تاريخي / غير متاح للدفع الجديد)`
  return [{ ...selected, name_ar, is_historical_only: true }, ...eligible]
}

export function validatePaymentAccount(companyId: string, accountId: unknown): Account {
  if (!accountId) throw new Refusal('يرجى اختيار حساب الخزينة أو البنك.')
  const account = getAccount(companyId, accountId)
  if (!account) throw new Refusal('حساب الخزينة أو البنك المحدد غير موجود بالنظام.')

  const named = `(${account.name_ar} - ${account.code})`
  if (!account.is_active) throw new Refusal(`حساب الدفع / التحصيل ${named} معطل حالياً ولا يمكن استخدامه.`)
  if (!account.is_posting || account.is_parent)
    throw new Refusal(`حساب الدفع / التحصيل ${named} حساب رئيسي تجميعي ولا يقبل حركات مالية مباشرة.`)
  const root = getRoot121Account(companyId)
  if (!root) throw new Refusal('حساب النقدية وما في حكمها (121) غير معرف بدليل الحسابات.')
  if (account.id === root.id)
    throw new Refusal('لا يمكن اختيار حساب النقدية وما في حكمها الرئيسي (121) كحساب دفع مباشر.')
  if (!paymentAccounts(companyId).some(({ id }) => id === account.id)) {
    throw new Refusal(
      `حساب الدفع / التحصيل المحدد ${named} غير صالح. يجب اختيار حساب خزينة أو بنك فرعي يتبع النقدية وما في حكمها (121).`,
    )
  }
  return account
}
