import { BLOCKED_STATUSES, isCompanyHere } from '../../access/accounts.ts'
import type { SqlValue } from '../../db/connection.ts'
import { centralDb, type Db, db, hasOwnPlatformFile } from '../../db/connections.ts'

/*
 * The platform file has only copies of the users of a company with a file of its own. This module reads their
 * current status and roles from the company's file.
 */

/**
 * The file with the users and roles of a company: the company file if it is open here, else the platform
 * file.
 */
export const fileOf = (companyId: string | null): Db =>
  companyId && isCompanyHere(companyId) ? db : centralDb

/** All users that the platform file has. For queries of `queryUsers`. */
export const USERS_WITH_STATUS = 'users u LEFT JOIN own ON own.id = u.id'

/** The status that counts. A suspension by the platform overrides the status in the company's own file. */
export const EFFECTIVE_STATUS = `IIF(u.status IN (${BLOCKED_STATUSES.map((status) => `'${status}'`)}), u.status, COALESCE(own.status, u.status))`

/**
 * Queries the platform file. The query can use `USERS_WITH_STATUS` and `EFFECTIVE_STATUS`, which take the
 * statuses of the company file into account.
 */
export const queryUsers = <Row>(query: string, ...params: SqlValue[]): Row[] =>
  centralDb.all<Row>(
    `WITH own AS (SELECT key AS id, value AS status FROM json_each(?)) ${query}`,
    JSON.stringify(statusesInCompanyFile()),
    ...params,
  )

function statusesInCompanyFile(): Record<string, string> {
  if (!hasOwnPlatformFile()) return {}
  const people = db.all<{ id: string; status: string }>(
    'SELECT id, status FROM users WHERE is_super_admin IS NOT 1',
  )
  return Object.fromEntries(people.map(({ id, status }) => [id, status]))
}
