import { initDatabase } from './bootstrap.ts'
import { db } from './connections.ts'
import { grantsOn, permissionsData } from './permissionCatalogue.ts'
import { ensureRolesAndPermissions } from './permissions.ts'
import { putRow } from './rows.ts'
import { insertIfMissing } from './schema.ts'

/**
 * Guarantees the roles without which nobody could be put in charge of a company. It runs after `initDatabase`,
 * which has made everything else. By force, it also gives the system roles back what they had in the beginning.
 */
export function runSeed(force = false): void {
  ensureRolesAndPermissions(db)
  if (!force && db.get("SELECT 1 FROM roles WHERE code = 'COMPANY_ADMIN' AND company_id IS NULL")) {
    console.log('Database already initialized with seed data.')
    return
  }
  db.transaction(restoreSystemRoles)
  console.log('--- System Foundation Seed Completed Successfully (Zero Demo Data) ---')
}

/** Brings the active file up to date, whatever its age, and seeds it. */
export function runSystemSeed(force = false): void {
  console.log('--- Initializing QORVELIUM Database Schema ---')
  initDatabase()
  runSeed(force)
}

function restoreSystemRoles(): void {
  const { permissions, roles } = permissionsData()
  for (const permission of permissions) insertIfMissing(db, 'permissions', { ...permission })
  for (const role of roles) putRow('roles', { ...role })
  // Keys that only this file has, such as those of a later version, follow the same rules.
  const keys = db.all<{ id: string }>('SELECT id FROM permissions').map(({ id }) => id)
  for (const grant of grantsOn(keys)) insertIfMissing(db, 'role_permissions', { ...grant })
}
