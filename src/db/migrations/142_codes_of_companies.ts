import type { Migration } from './registry.ts'

/** SQL for an account's id without the code at its end. */
const ID_STEM = "RTRIM(account.id, '0123456789')"

/**
 * Accounts whose code a user has changed, with their original code. The ids of template accounts still end
 * with that code. For other accounts the audit log must contain it, which early versions did not record.
 */
const RENAMED = `
  SELECT account.id, account.company_id, MIN(log.rowid), CASE
    WHEN ${ID_STEM} IN ('acc_' || SUBSTR(account.company_id, -4) || '_', 'acc_' || SUBSTR(account.company_id, -6) || '_')
      THEN SUBSTR(account.id, LENGTH(${ID_STEM}) + 1)
    WHEN json_valid(log.old_values) THEN json_extract(log.old_values, '$.code') END AS made_as
  FROM audit_logs log JOIN accounts account ON account.id = log.entity_id AND account.company_id = log.company_id
  WHERE log.action = 'UPDATE_ACCOUNT' AND LENGTH(made_as) > 1
    AND account.known_as IS NULL AND account.code <> made_as AND NOT EXISTS (
      SELECT 1 FROM audit_logs made WHERE made.action = 'CREATE_ACCOUNT' AND made.entity_id = account.id)
  GROUP BY account.id ORDER BY account.created_at DESC`

export const v142: Migration = {
  version: 142,
  name: '142_codes_of_companies',
  description: 'Accounts whose code a company has changed regain their purpose',
  up(connection) {
    type Renamed = Record<'id' | 'company_id' | 'made_as', string>
    // If the program has created a replacement for such an account, the replacement keeps the purpose.
    for (const { id, company_id, made_as } of connection.all<Renamed>(RENAMED))
      connection.run(
        `UPDATE accounts SET known_as = ? WHERE id = ? AND NOT EXISTS (
           SELECT 1 FROM accounts WHERE company_id = ? AND COALESCE(known_as, code) = ?)`,
        made_as,
        id,
        company_id,
        made_as,
      )
  },
}
