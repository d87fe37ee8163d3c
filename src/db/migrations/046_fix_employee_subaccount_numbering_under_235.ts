import type { Connection } from '../connection.ts'
import { accountByCode, companyIds, GROUP, releaseCodes, updateAccount } from './chart.ts'
import { withFailureLog } from './withFailureLog.ts'

const EMPLOYEES = '235'

export const v46 = withFailureLog({
  version: 46,
  name: '046_fix_employee_subaccount_numbering_under_235',
  description: 'Accounts of employees are numbered from 235001',
  up(connection) {
    releaseCodes(connection, '235000', '235001', '235002', '235003')
    for (const companyId of companyIds(connection)) {
      const group = accountByCode(connection, companyId, EMPLOYEES)
      if (group) updateAccount(connection, group.id, GROUP)
      closeGaps(connection, companyId)
    }
  },
})

/**
 * Renumbers the accounts in their order, starting with 001. If 001 exists, the numbering is correct already.
 */
function closeGaps(connection: Connection, companyId: string): void {
  if (accountByCode(connection, companyId, `${EMPLOYEES}001`)) return
  const accounts = connection.all<{ id: string }>(
    'SELECT id FROM accounts WHERE company_id = ? AND code GLOB ? ORDER BY code, created_at',
    companyId,
    `${EMPLOYEES}?*`,
  )
  for (const [index, { id }] of accounts.entries()) {
    const code = EMPLOYEES + String(index + 1).padStart(3, '0')
    if (!accountByCode(connection, companyId, code)) updateAccount(connection, id, { code })
  }
}
