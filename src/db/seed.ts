import { db } from './connections.ts'
import { ensureRolesAndPermissions } from './permissions.ts'

/**
 * Guarantees the role of a company's administrator, without which nobody could be put in charge of a company.
 * It runs after `initDatabase`, which has made everything else.
 */
export function runSeed(): void {
  ensureRolesAndPermissions(db)
  if (!db.get("SELECT 1 FROM roles WHERE code = 'COMPANY_ADMIN' AND company_id IS NULL"))
    throw new Error('The system roles could not be written.')
}
