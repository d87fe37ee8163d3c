import { type Db, hasOwnPlatformFile } from '../db/connections.ts'
import { hasTable } from '../db/schema.ts'
import { Refusal } from '../http/refusal.ts'
import { inEitherFile, inPlatformFile } from './accounts.ts'

/** Whether a company has been deleted for good. The record of that outlives all its data. */
export function isDeleted(companyId: string): boolean {
  return hasDeletionRecord('company_id = ?', companyId)
}

/** The first setup opens files of earlier versions, which have no such records. */
export function hasDeletionRecord(condition: string, ...params: string[]): boolean {
  const table = 'company_deletion_tombstones'
  const look = (file: Db) =>
    hasTable(file, table) ? file.get(`SELECT 1 FROM ${table} WHERE ${condition}`, ...params) : undefined
  return inEitherFile(look) !== undefined
}

/**
 * Whether no more is left of a company than its books, which stay in its own file when the platform has deleted it. As
 * long as the platform has a record of it, the deletion may be taken back.
 */
export function isGone(companyId: string | null): boolean {
  if (!companyId || !hasOwnPlatformFile() || !isDeleted(companyId)) return false
  return !inPlatformFile((file) => file.get('SELECT 1 FROM companies WHERE id = ?', companyId))
}

export const deletedCompany = (): Refusal =>
  new Refusal(
    'تم حذف هذه المنشأة وجميع بياناتها نهائياً من قبل الإدارة المركزية ولا يمكن تسجيل الدخول إليها.',
    { code: 'COMPANY_DELETED' },
  )
