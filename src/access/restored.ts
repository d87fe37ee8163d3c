/**
 * Keeps the users of a company when a backup is restored. The backup only knows the users of its day: those who have been
 * blocked since could sign in again, and an administrator who is newer could not.
 */
import { Connection } from '../db/connection.ts'

/**
 * Companies that an administrator can open at present. All others get the users of the backup, for example after a new
 * installation.
 */
const KEPT = `SELECT id FROM main.companies WHERE id IN (SELECT company_id FROM present.branches) AND id IN (
  SELECT users.company_id FROM present.users JOIN present.user_roles held ON held.user_id = users.id
  JOIN present.roles ON roles.id = held.role_id WHERE users.status = 'ACTIVE' AND roles.code = 'COMPANY_ADMIN')`

const OF_KEPT = 'company_id IN (SELECT id FROM kept)'
const USERS = `(SELECT id FROM present.users WHERE ${OF_KEPT})`
const ROLES = `(SELECT id FROM present.roles WHERE company_id IS NULL OR ${OF_KEPT})`

/** The rows of the backup that the present ones replace. */
const ROWS = {
  users: `id IN ${USERS}`,
  user_roles: `user_id IN ${USERS}`,
  user_permissions: `user_id IN ${USERS}`,
  roles: `id IN ${ROLES}`,
  role_permissions: `role_id IN ${ROLES}`,
  company_settings: `${OF_KEPT} AND setting_key GLOB 'tx_protection_*'`,
}

/**
 * Copies users, passwords, rights and the address for signing in from the present file into the restored one that replaces
 * it, if the present file can be read.
 */
export function preserveUsers(restored: string, present: string): void {
  // With foreign keys, replacing a user would delete what belongs to him.
  const file = new Connection(restored, ['foreign_keys = OFF'])
  try {
    file.run('ATTACH ? AS present', present)
    file.transaction(() => copyUsers(file))
  } catch (error) {
    console.warn('[Database] The users of the backup come back:', (error as Error).message)
  } finally {
    file.close()
  }
}

function copyUsers(file: Connection): void {
  file.run(`CREATE TEMP TABLE kept AS ${KEPT}`)
  if (!file.get('SELECT 1 FROM kept')) return
  // Users who have been deleted since come back blocked, so that an administrator can undo a mistaken deletion.
  file.run(`UPDATE main.users SET status = 'DISABLED' WHERE ${OF_KEPT}`)
  for (const [table, rows] of Object.entries(ROWS)) {
    const columns = file.all<{ name: string }>("SELECT name FROM pragma_table_info(?, 'main')", table)
    const names = columns.map(({ name }) => name).join(', ')
    file.run(`DELETE FROM main.${table} WHERE ${rows}`)
    file.run(
      `INSERT INTO main.${table} (${names}) SELECT ${names} FROM present.${table} WHERE ${rows} ORDER BY rowid`,
    )
  }
  file.run(
    `UPDATE main.companies
     SET (email, slug) = (SELECT email, slug FROM present.companies latest WHERE latest.id = companies.id)
     WHERE id IN (SELECT id FROM kept)`,
  )
}
