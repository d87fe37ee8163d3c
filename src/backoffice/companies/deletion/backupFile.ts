import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { nowUtc } from '../../../../core/dates.ts'
import { safeFileName } from '../../../../core/text.ts'
import type { SessionUser } from '../../../access/types.ts'
import { centralDb } from '../../../db/connections.ts'
import { computeFileHash, statOf, writeFileAtomic } from '../../../db/files.ts'
import { appPaths } from '../../../db/paths.ts'
import type { CompanyRecord } from '../reading.ts'
import type { Tombstone } from './records.ts'

/** The path relative to the program's home folder, and the SHA-256 of the file. */
export interface DeletionBackup {
  reference: string
  hash: string
}

const FOLDER = 'data/backups/company_deletions'
const SECRET = '[REDACTED_SECURITY_HASH]'
const SECRET_SETTINGS = ['tx_protection_password_hash', 'eta_client_secret', 'eta_token_pin']

/** The file of an earlier attempt, if it still exists. */
export function earlierBackup(tombstone: Tombstone | undefined): DeletionBackup | undefined {
  const reference = tombstone?.backup_reference
  if (!reference) return undefined
  const file = join(appPaths().home, reference)
  if (!statOf(file)?.size) return undefined
  return { reference, hash: tombstone.backup_hash || (computeFileHash(file) as string) }
}

/** Saves company, settings and users as JSON, without password hashes and other secrets. */
export function writeBackup(
  company: CompanyRecord,
  deletedBy: SessionUser,
  summary: { sessionsCount: number },
): DeletionBackup {
  const time = nowUtc()
  const content = {
    metadata: {
      companyId: company.id,
      companyName: company.name,
      companySlug: company.slug,
      companyEmail: company.email,
      deletedAt: time,
      deletedBy: deletedBy.username || 'Super Admin',
      deletedById: deletedBy.id,
      recordsSummary: summary,
    },
    company,
    companySettings: settingsOf(company.id),
    users: usersOf(company.id),
    sessionsCount: summary.sessionsCount,
  }
  const name = `company_${safeFileName(company.id)}_backup_${time.replace(/[:.]/g, '-')}.json`
  const reference = `${FOLDER}/${name}`
  const file = join(appPaths().home, reference)
  mkdirSync(join(appPaths().home, FOLDER), { recursive: true, mode: 0o700 })
  writeFileAtomic(file, JSON.stringify(content, null, 2))
  if (!statOf(file)?.size)
    throw new Error('فشل التحقق من النسخة الاحتياطية الاسترجاعية: ملف النسخة الاحتياطية فارغ.')
  return { reference, hash: computeFileHash(file) as string }
}

const settingsOf = (companyId: string) =>
  centralDb
    .all<{ setting_key: string }>('SELECT * FROM company_settings WHERE company_id = ?', companyId)
    .map((row) => (SECRET_SETTINGS.includes(row.setting_key) ? { ...row, setting_value: SECRET } : row))

const usersOf = (companyId: string) =>
  centralDb
    .all('SELECT * FROM users WHERE company_id = ? AND COALESCE(is_super_admin, 0) = 0', companyId)
    .map((user) => ({ ...user, password_hash: SECRET }))
