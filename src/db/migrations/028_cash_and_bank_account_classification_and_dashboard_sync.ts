/*
 * Turns the accounts with code 121 into groups, then sorts the accounts around them into bank and
 * cash by code or name and makes them posting accounts.
 */
import { accountsWithCode, type ChartAccount, GROUP, POSTING, setKind, updateAccount } from './chart.ts'
import type { Migration } from './registry.ts'

/**
 * Accounts are matched by code or, if the code begins with 121, by name. BANK comes first because
 * some names match both.
 */
const KINDS = [
  {
    category: 'BANK',
    codes: ['1020', '121004', '121005', '121006'],
    arabic: /بنك|مصرف/,
    english: /bank/i,
  },
  {
    category: 'CASH',
    codes: ['1010', '121000', '121001', '121002', '121003'],
    arabic: /خزينة|صندوق|عهدة/,
    english: /cash|treasury|custody/i,
  },
]

export const v28: Migration = {
  version: 28,
  name: '028_cash_and_bank_account_classification_and_dashboard_sync',
  description: 'Categories of cash and bank accounts',
  up(connection) {
    for (const { id } of accountsWithCode(connection, '121')) {
      updateAccount(connection, id, { category: 'CURRENT_ASSET', ...GROUP })
    }
    // For an account without a parent, IN can yield NULL; COALESCE turns that into 0.
    const accounts = connection.all<ChartAccount & { is_child: number }>(
      `SELECT *, COALESCE(parent_id IN (SELECT id FROM accounts WHERE code = '121'), 0) AS is_child FROM accounts
       WHERE code <> '121' AND (is_child OR code LIKE '121%' OR code IN ('1010', '1020'))`,
    )
    for (const account of accounts) {
      const category = categoryOf(account, account.is_child === 1 || account.code.startsWith('121'))
      if (category) updateAccount(connection, account.id, { category })
      // A direct child of 121 becomes a posting account even without a category. Others that match
      // no kind are left alone.
      if (category || account.is_child) setKind(connection, account.id, POSTING)
    }
  },
}

/**
 * The bank entry is tested in full before the cash entry, so code 121000 with "bank" in its name
 * gives BANK if isMoney is true. Without isMoney, names are ignored and the code alone decides.
 */
export function categoryOf({ code, name_ar, name_en }: ChartAccount, isMoney: boolean): string | undefined {
  return KINDS.find(
    ({ codes, arabic, english }) =>
      codes.includes(code) || (isMoney && (arabic.test(name_ar ?? '') || english.test(name_en ?? ''))),
  )?.category
}
