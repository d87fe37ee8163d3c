import { getCompanyLocalizationConfig } from '../../company/localization.ts'
import { db } from '../../db/connections.ts'
import { Refusal } from '../../http/refusal.ts'
import { type Account, getAccount, getKnownAccount } from './accounts.ts'
import { balanceIn, readBooks, repairOrWarn } from './balances.ts'
import { ensureChart } from './template.ts'

export interface PaymentAccount extends Account {
  /** Shown for an old document, but not available for new payments. */
  is_historical_only?: true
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

/**
 * Cash and bank accounts by code, with their stored balances. Forms propose the
 * first account, and expenses are paid from it. So those that users have added come last, unless the company uses no
 * other of the kind.
 */
export function paymentAccounts(companyId: string): Account[] {
  const root = getRoot121Account(companyId)
  return db.all<Account>(
    `WITH RECURSIVE money(id) AS (
       SELECT ? UNION SELECT child.id FROM accounts child JOIN money ON child.parent_id = money.id
     )
     SELECT accounts.* FROM money CROSS JOIN accounts USING (id)
     WHERE company_id = ? AND id <> ? AND is_posting = 1 AND is_parent = 0 AND is_active = 1
     ORDER BY known_as IS '' AND EXISTS (
       SELECT 1 FROM money JOIN accounts other ON other.id = money.id
       WHERE other.known_as IS NOT '' AND other.is_active = 1
         AND other.category = IIF(accounts.category = 'BANK' OR accounts.name_ar LIKE '%بنك%', 'BANK', 'CASH')
         AND EXISTS (SELECT 1 FROM journal_lines WHERE account_id = other.id)
     ), code`,
    root?.id,
    companyId,
    root?.id,
  )
}

/**
 * The accounts that a payment form offers, with current balances. If the selected account is no longer
 * eligible, it comes first.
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
