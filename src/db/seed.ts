import { initDatabase } from './bootstrap.ts'
import { db } from './connections.ts'
import { grantsOn, permissionsData } from './permissionCatalogue.ts'
import { ensureRolesAndPermissions } from './permissions.ts'
import { upsertRow } from './rows.ts'
import { insertIfMissing } from './schema.ts'

/**
 * Creates missing permissions and system roles. Must run after `initDatabase`, which creates everything else.
 * With `force`, the system roles also get their initial rights back.
 */
export function runSeed(force = false): void {
  ensureRolesAndPermissions(db)
  if (!force && db.get("SELECT 1 FROM roles WHERE code = 'COMPANY_ADMIN' AND company_id IS NULL")) {
    // `initDatabase` creates the roles of a new database too, which has no company yet.
    if (db.get('SELECT 1 FROM companies')) console.log('Database already initialized with seed data.')
    return
  }
  db.transaction(restoreSystemRoles)
  console.log('--- System Foundation Seed Completed Successfully (Zero Demo Data) ---')
}

/** Brings the active database to the current schema and seeds it. */
export function runSystemSeed(force = false): void {
  console.log('--- Initializing QORVELIUM Database Schema ---')
  initDatabase()
  runSeed(force)
}

function restoreSystemRoles(): void {
  const { permissions, roles } = permissionsData()
  for (const permission of permissions) insertIfMissing(db, 'permissions', { ...permission })
  for (const role of roles) upsertRow('roles', { ...role })
  // Includes keys that only this file has, such as those of a later version.
  const keys = db.all<{ id: string }>('SELECT id FROM permissions').map(({ id }) => id)
  for (const grant of grantsOn(keys)) insertIfMissing(db, 'role_permissions', { ...grant })
}
