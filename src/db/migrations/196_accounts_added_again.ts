import type { Migration } from './registry.ts'

export const v196: Migration = {
  version: 196,
  name: '196_accounts_added_again',
  description: 'Recognises accounts that a company has deleted and added again',
  up(connection) {
    // Until now, the program took them for other accounts, so that payroll missed that of salaries, for example. The group
    // shows that the code still has its meaning.
    connection.exec(`
      UPDATE accounts SET known_as = NULL
      WHERE known_as = '' AND (company_id, code) IN (SELECT company_id, code FROM deleted_account_codes)
        AND EXISTS (SELECT 1 FROM accounts parent WHERE parent.id = accounts.parent_id
          AND COALESCE(parent.known_as, parent.code) <> ''
          AND accounts.code LIKE COALESCE(parent.known_as, parent.code) || '%')
        AND NOT EXISTS (SELECT 1 FROM accounts other
          WHERE other.company_id = accounts.company_id AND COALESCE(other.known_as, other.code) = accounts.code)`)
  },
}
