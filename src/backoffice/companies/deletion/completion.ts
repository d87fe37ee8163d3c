import { platformInquiriesDb } from '../../../db/central.ts'
import { centralDb } from '../../../db/connections.ts'
import { dataConfigService } from '../../../db/dataLocation.ts'
import type { Ctx } from '../../../http/context.ts'
import { auditAdministratorAction } from '../../frame.ts'
import { type Tombstone, tombstoneOf } from './records.ts'

const DELETION_ACTION = 'COMPANY_DELETED_PERMANENTLY'

/**
 * Runs the steps that follow the deletion of a company's rows. The audit entry comes last because it marks
 * the deletion as complete.
 */
export function completeDeletion(ctx: Ctx, companyId: string): void {
  const isDone = centralDb.get(
    'SELECT 1 FROM superadmin_audit_logs WHERE action = ? AND entity_id = ?',
    DELETION_ACTION,
    companyId,
  )
  const tombstone = isDone ? undefined : tombstoneOf(companyId)
  if (!tombstone) return
  deleteInquiries(tombstone)
  forgetActiveCompany(companyId)
  auditAdministratorAction(ctx, {
    action: DELETION_ACTION,
    entityType: 'Company',
    entityId: companyId,
    status: 'SUCCESS',
    details: {
      companyName: tombstone.company_name,
      companySlug: tombstone.company_slug,
      companyEmail: tombstone.company_email,
      tombstoneId: tombstone.id,
      backupReference: tombstone.backup_reference,
      backupSha256: tombstone.backup_hash,
      wipeLocalData: Boolean(tombstone.wipe_local_data),
      affectedRecords: JSON.parse(tombstone.details_json ?? '{}'),
    },
  })
}

/**
 * Deletes the inquiries that the company sent to the vendor. Inquiries under a name or mail address that
 * another company shares are kept.
 */
function deleteInquiries({ company_name, company_email }: Tombstone): void {
  try {
    platformInquiriesDb.run(
      'DELETE FROM customer_inquiries WHERE LOWER(TRIM(company_name)) = ? OR LOWER(TRIM(email)) = ?',
      valueIfNotShared('name', company_name),
      valueIfNotShared('email', company_email),
    )
  } catch (error) {
    console.warn('[BackOffice] Inquiries of a deleted company not removed:', (error as Error).message)
  }
}

function valueIfNotShared(column: 'name' | 'email', value: string | null): string | null {
  const found = centralDb.get<{ value: string | null }>(`SELECT NULLIF(LOWER(TRIM(?)), '') AS value`, value)
  const isShared = centralDb.get(`SELECT 1 FROM companies WHERE LOWER(TRIM(${column})) = ?`, found?.value)
  return isShared ? null : (found?.value ?? null)
}

function forgetActiveCompany(companyId: string): void {
  if (dataConfigService.config.activeCompanyId === companyId)
    dataConfigService.saveConfig({
      activeCompanyId: null,
      activeCompanyName: null,
      activeCompanyEmail: null,
    })
}
