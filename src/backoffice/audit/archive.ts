import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { nowUtc } from '../../../core/dates.ts'
import { textOf } from '../../../core/text.ts'
import { platformInquiriesDb } from '../../db/central.ts'
import { centralDb } from '../../db/connections.ts'
import { computeFileHash, explainFileError, statOf, writeFileAtomic } from '../../db/files.ts'
import { appPaths } from '../../db/paths.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'

const CONFIRMATION = 'RESET_CENTRAL_AUDIT_LOG'
const FOLDER = 'data/backups/audit_logs'

export interface AuditReset {
  success: true
  archivedCount: number
  /** Relative to the program's home folder. */
  backupPath: string
  backupFile: string
  backupSha256: string
  message: string
}

/**
 * Archives the audit log of the back office in a file and empties the log. Only the file records who did
 * this. Reading and deleting share a transaction, so that no entry is lost.
 */
export function resetCentralAuditLogs({ user, body }: Ctx): AuditReset {
  if (textOf(body.confirmationText) !== CONFIRMATION)
    throw new Refusal(`تأكيد غير صحيح: يرجى كتابة "${CONFIRMATION}" بالضبط لإتمام إعادة الضبط.`)

  const { file, sha256, count } = centralDb.transaction(() => {
    const archive = archiveLogs(user)
    centralDb.run('DELETE FROM superadmin_audit_logs')
    return archive
  })
  try {
    platformInquiriesDb.run('DELETE FROM central_audit_logs')
    platformInquiriesDb.getDatabase().checkpoint()
  } catch (error) {
    console.warn('[Audit] Central copies not cleared:', explainFileError(error))
  }
  centralDb.checkpointWal()
  return {
    success: true,
    archivedCount: count,
    backupPath: file,
    backupFile: file,
    backupSha256: sha256,
    message: `تمت أرشفة ${count} عملية بنجاح وإعادة ضبط سجل التدقيق المركزي ليبدأ نظيفاً من الصفر.`,
  }
}

function archiveLogs(user: Ctx['user']): { file: string; sha256: string; count: number } {
  const archivedAt = nowUtc()
  const primaryLogs = centralDb.all('SELECT * FROM superadmin_audit_logs ORDER BY created_at, rowid')
  const centralLogs = platformInquiriesDb.all('SELECT * FROM central_audit_logs ORDER BY created_at, rowid')
  const metadata = {
    archivedAt,
    archivedBy: user.username || user.email || 'Super Admin',
    archivedById: user.id,
    totalPrimaryLogsArchived: primaryLogs.length,
    totalCentralLogsArchived: centralLogs.length,
    reason: 'Super Admin manual audit log reset & zero-base initialization',
  }
  const file = `${FOLDER}/superadmin_audit_backup_${archivedAt.replace(/[:.]/g, '-')}.json`
  const sha256 = writeArchive(file, JSON.stringify({ metadata, primaryLogs, centralLogs }, null, 2))
  return { file, sha256, count: primaryLogs.length }
}

/** Returns the SHA-256 of the file as read back from disk. */
function writeArchive(file: string, text: string): string {
  const { home } = appPaths()
  const failure = 'فشل إنشاء النسخة الاحتياطية لسجل التدقيق: '
  try {
    mkdirSync(join(home, FOLDER), { recursive: true, mode: 0o700 })
    writeFileAtomic(join(home, file), text)
  } catch (error) {
    throw new Refusal(failure + explainFileError(error))
  }
  const sha256 = statOf(join(home, file))?.size ? computeFileHash(join(home, file)) : undefined
  if (!sha256) throw new Refusal(`${failure}ملف النسخة الاحتياطية فارغ.`)
  return sha256
}
