import { hasBooksHere, SHUT_OUT } from '../../access/accounts.ts'
import type { Value } from '../../db/connection.ts'
import { centralDb, type Db, db, hasOwnPlatformFile } from '../../db/connections.ts'

/*
 * Of the people who work for a company with a file of its own, the platform has no more than copies. What state they are in
 * and what their roles let them do, the console finds out here.
 */

/** The file in which a company keeps its people and their roles, as far as it is open here. */
export const fileOf = (companyId: string | null): Db =>
  companyId && hasBooksHere(companyId) ? db : centralDb

/** Everybody whom the platform knows, for `askAboutPeople`. */
export const PEOPLE = 'users u LEFT JOIN own ON own.id = u.id'

/** The state that counts: whom the platform has shut out his company cannot let in again. */
export const STATUS = `IIF(u.status IN (${SHUT_OUT.map((status) => `'${status}'`)}), u.status, COALESCE(own.status, u.status))`

/** Asks the platform's file about `PEOPLE`, whose `STATUS` is then what they themselves would see. */
export const askAboutPeople = <Row>(query: string, ...params: Value[]): Row[] =>
  centralDb.all<Row>(
    `WITH own AS (SELECT key AS id, value AS status FROM json_each(?)) ${query}`,
    JSON.stringify(ownStates()),
    ...params,
  )

function ownStates(): Record<string, string> {
  if (!hasOwnPlatformFile()) return {}
  const people = db.all<{ id: string; status: string }>(
    'SELECT id, status FROM users WHERE is_super_admin IS NOT 1',
  )
  return Object.fromEntries(people.map(({ id, status }) => [id, status]))
}
