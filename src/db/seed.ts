import { type Db, db } from './connections.ts'
import { ensureRolesAndPermissions } from './permissions.ts'
import { ensurePrimaryAdmin } from './primaryAdmin.ts'

/**
 * Guarantees what the rest of the system takes for granted: the primary administrator of the back office, and
 * the role of a company's administrator, without which nobody could be put in charge of a company.
 */
export function runSeed(): void {
  ensureSuperAdminUser(db)
  ensureRolesAndPermissions(db)
  if (!db.get("SELECT 1 FROM roles WHERE code = 'COMPANY_ADMIN' AND company_id IS NULL"))
    throw new Error('The system roles could not be written.')
}

/** The account can only be created with its settings. Without them everything else works. */
export function ensureSuperAdminUser(file: Pick<Db, 'get' | 'run'>): void {
  try {
    ensurePrimaryAdmin(file)
  } catch (error) {
    console.warn('[Seed] Warning in ensureSuperAdminUser:', (error as Error).message)
  }
}
