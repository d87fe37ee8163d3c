import { hashPassword } from '../access/passwords.ts'
import type { Db } from './connections.ts'

const ID = 'user_superadmin'

/**
 * Sets the marks of the primary administrator on the account with its id, or else on that of the set address: once the
 * primary one has taken another address, somebody else may have got this one.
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

/** The maker's own administrator, who cannot be locked out of the back office: every start makes it active again. */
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

/** Only the maker's own server has one: whoever sets neither address nor password wants none. */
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
