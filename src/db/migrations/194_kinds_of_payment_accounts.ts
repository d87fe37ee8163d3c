import { categoryOf } from './028_cash_and_bank_account_classification_and_dashboard_sync.ts'
import { type ChartAccount, updateAccount } from './chart.ts'
import type { Migration } from './registry.ts'

export const v194: Migration = {
  version: 194,
  name: '194_kinds_of_payment_accounts',
  description: 'Stores which payment accounts are cash boxes and which are banks',
  up(connection) {
    const accounts = connection.all<ChartAccount & { known_as: string | null }>(
      `WITH RECURSIVE money(id) AS (
         SELECT id FROM accounts
         WHERE COALESCE(known_as, code) = '121' OR name_ar LIKE '%النقدية وما في حكمها%'
         UNION SELECT child.id FROM accounts child JOIN money ON child.parent_id = money.id
       )
       SELECT * FROM accounts
       WHERE is_posting = 1 AND (id IN money OR COALESCE(known_as, code) IN ('1010', '1020'))`,
    )
    // Until now, the program also told banks by their code and name.
    for (const account of accounts) {
      const stored = account.category?.trim().toUpperCase()
      const kind =
        stored === 'BANK' ? stored : categoryOf({ ...account, code: account.known_as ?? account.code }, true)
      const category = kind ?? (stored === 'CASH' ? stored : account.category)
      if (category !== account.category) updateAccount(connection, account.id, { category })
    }
  },
}
