/** Checks the database of a backup before anything is done with it, and reads its key figures. */
import { statSync } from 'node:fs'
import { textOf } from '../../core/text.ts'
import { Connection } from '../db/connection.ts'
import { assertNotNewer, recordedVersion } from '../db/migrations/engine.ts'
import { hasTable } from '../db/schema.ts'
import { Refusal } from '../http/refusal.ts'
import { enterStage } from './stages.ts'

export const UNKNOWN_COMPANY = 'شركة غير محددة'

export interface ValidBackup {
  valid: true
  fileName: string
  /** The size of the unpacked database. */
  fileSizeBytes: number
  companyName: string
  companyId?: string
  /** Whether the company is not in the open database. Only the answer to a request has this. */
  isForeign?: boolean
  accountsCount: number
  journalsCount: number
  invoicesCount: number
  schemaVersion: number
  metadata: Record<string, unknown>
  message: string
}

/**
 * The pragmas for opening a file from outside. Its CHECK constraints could contain expressions that never
 * finish.
 */
export const UNTRUSTED_FILE_PRAGMAS = ['ignore_check_constraints = ON']

/** A file without these tables is not a database of this program. */
const REQUIRED_TABLES = ['companies', 'users', 'accounts']

/**
 * Checks a copy of a backup's database and returns its key figures. Throws a `Refusal` if the backup cannot
 * be restored. Triggers and views are removed from the copy.
 */
export function checkDatabase(
  file: string,
  fileName: string,
  metadata: Record<string, unknown> = {},
): ValidBackup {
  enterStage('check')
  const fileSizeBytes = statSync(file).size
  const database = new Connection(file, UNTRUSTED_FILE_PRAGMAS)
  try {
    assertSound(database)
    dropTriggersAndViews(database)
    assertNotNewer(database)
    const missing = REQUIRED_TABLES.find((table) => !hasTable(database, table))
    if (missing) throw new Refusal(`النسخة الاحتياطية غير مكتملة (جدول ${missing} الأساسي مفقود).`)
    const company = firstCompany(database)
    const name = company?.name || textOf(metadata.companyName)
    const facts = {
      accountsCount: countOf(database, 'accounts'),
      journalsCount: countOf(database, 'journal_entries'),
      invoicesCount: countOf(database, 'sales_invoices', 'purchase_invoices'),
      schemaVersion: schemaVersionOf(database),
    }
    return {
      valid: true,
      fileName,
      fileSizeBytes,
      companyName: name || UNKNOWN_COMPANY,
      ...(company ? { companyId: company.id } : {}),
      ...facts,
      metadata: { ...metadata, ...(name ? { companyName: name } : {}), ...facts },
      message: 'تم التحقق من سلامة هيكل وجداول وسجلات النسخة الاحتياطية بنجاح.',
    }
  } finally {
    database.close()
  }
}

/**
 * Refuses a backup without a company. After its restore no user could sign in, and the present company would
 * be gone.
 */
export function assertHasCompany(contents: ValidBackup): ValidBackup {
  if (contents.companyId) return contents
  throw new Refusal('لا توجد أي منشأة في هذه النسخة الاحتياطية، فلا شيء فيها يُستعاد. يرجى اختيار نسخة أخرى.')
}

export function assertSound(database: Connection): void {
  const found = database.all<{ integrity_check: string }>('PRAGMA integrity_check')
  if (found.length !== 1 || found[0]?.integrity_check !== 'ok')
    throw new Refusal('فشل الفحص الهيكلي لقاعدة البيانات (SQLite PRAGMA integrity_check فشل).')
}

/**
 * This program's databases have no triggers and no views. Those in a manipulated backup could undo changes,
 * or never finish when they are read.
 */
function dropTriggersAndViews(database: Connection): void {
  const triggersAndViews = database.all<{ type: string; name: string }>(
    "SELECT type, name FROM sqlite_schema WHERE type IN ('trigger', 'view')",
  )
  for (const { type, name } of triggersAndViews)
    database.exec(`DROP ${type} IF EXISTS "${name.replaceAll('"', '""')}"`)
}

interface Company {
  id: string
  name: string
}

export const firstCompany = (database: Connection): Company | undefined =>
  ifReadable(() => database.get<Company>("SELECT id, name FROM companies WHERE id <> 'system' LIMIT 1"))

export const schemaVersionOf = (database: Connection): number =>
  ifReadable(() => recordedVersion(database)) ?? 0

/** The number of rows in all these tables together; 0 if one of them is missing. */
export const countOf = (database: Connection, ...tables: string[]): number =>
  ifReadable(() => {
    const counts = tables.map((table) => `(SELECT COUNT(*) FROM ${table})`)
    return database.get<{ rows: number }>(`SELECT ${counts.join(' + ')} AS rows`)?.rows
  }) ?? 0

/** Backups of early versions lack some tables and columns. */
function ifReadable<T>(read: () => T): T | undefined {
  try {
    return read()
  } catch {
    return undefined
  }
}
