import { hashPassword } from '../access/passwords.ts'
import type { Db } from './connections.ts'

const ID = 'user_superadmin'

/**
 * Marks the primary administrator: the account with the fixed id or, if that does not exist, the one with the
 * configured address. The address alone is no proof, because another user may have it after the primary
 * administrator has changed theirs.
 */
export function markPrimaryAdmins(connection: Pick<Db, 'run'>): void {
  connection.run(
    `UPDATE users SET is_primary_super_admin = 1, company_access_scope = 'ALL'
     WHERE company_id IS NULL
       AND (id = ? OR (email = NULLIF(?, '') AND NOT EXISTS (SELECT 1 FROM users WHERE id = ?)))`,
    ID,
    process.env.QORVELIUM_SUPERADMIN_EMAIL,
    ID,
  )
}

/**
 * Creates the platform's primary administrator if it is missing, and reactivates it at every start, so that
 * it can never be locked out of the back office.
 */
export function ensurePrimaryAdmin(connection: Pick<Db, 'get' | 'run'>): void {
  const account = connection.get<{ id: string }>(
    `SELECT id FROM users
     WHERE company_id IS NULL AND (id = ? OR username = 'superadmin' OR email = NULLIF(?, ''))
     ORDER BY id = ? DESC`,
    ID,
    process.env.QORVELIUM_SUPERADMIN_EMAIL,
    ID,
  )
  if (!account) {
    createPrimaryAdmin(connection)
    return
  }
  connection.run(
    `UPDATE users SET is_super_admin = 1, is_primary_super_admin = 1, company_access_scope = 'ALL', status = 'ACTIVE'
     WHERE id = ?`,
    account.id,
  )
}

/**
 * Only the platform's own server has a primary administrator. Other installations set
 * neither address nor password.
 */
function createPrimaryAdmin(connection: Pick<Db, 'run'>): void {
  const { QORVELIUM_SUPERADMIN_EMAIL: email, QORVELIUM_SUPERADMIN_PASSWORD: password } = process.env
  if (!email && !password) return
  console.log('[Database] Primary Super Admin missing. Initializing user_superadmin...')
  const passwordHash = hashPassword(password ?? '')
  if (!email) throw new Error('QORVELIUM_SUPERADMIN_EMAIL must name the e-mail address of the account')
  connection.run(
    `INSERT INTO users (id, name, email, username, password_hash, status,
       is_super_admin, is_primary_super_admin, company_access_scope)
     VALUES (?, 'QORVELIUM Platform SuperAdmin', ?, 'superadmin', ?, 'ACTIVE', 1, 1, 'ALL')`,
    ID,
    email,
    passwordHash,
  )
  console.log('[Database] ✓ Primary Super Admin initialized successfully.')
}
