import { type Db, hasOwnPlatformFile } from '../db/connections.ts'
import { hasTable } from '../db/schema.ts'
import { Refusal } from '../http/refusal.ts'
import { inEitherFile, inPlatformFile } from './accounts.ts'

/** Whether a company was deleted permanently. The record of the deletion outlives the company's data. */
export function isDeleted(companyId: string): boolean {
  return hasDeletionRecord('company_id = ?', companyId)
}

/** The table may be missing, because the first setup can open files of earlier versions. */
export function hasDeletionRecord(condition: string, ...params: string[]): boolean {
  const table = 'company_deletion_tombstones'
  const findRecord = (file: Db) =>
    hasTable(file, table) ? file.get(`SELECT 1 FROM ${table} WHERE ${condition}`, ...params) : undefined
  return inEitherFile(findRecord) !== undefined
}

/**
 * Whether the platform has deleted a company, so that only its books in the company file are left. While the
 * platform still has a record of the company, the deletion may be undone.
 */
export function isDeletedFromPlatform(companyId: string | null): boolean {
  if (!companyId || !hasOwnPlatformFile() || !isDeleted(companyId)) return false
  return !inPlatformFile((file) => file.get('SELECT 1 FROM companies WHERE id = ?', companyId))
}

export const deletedCompanyRefusal = (): Refusal =>
  new Refusal(
    'تم حذف هذه المنشأة وجميع بياناتها نهائياً من قبل الإدارة المركزية ولا يمكن تسجيل الدخول إليها.',
    { code: 'COMPANY_DELETED' },
  )
