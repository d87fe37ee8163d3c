import { randomBytes } from 'node:crypto'
import { rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import type { BackupCreationResult } from '../../backup/create.ts'
import { PASSWORD_REQUIRED } from '../../backup/encryptedPackages.ts'
import { getDefaultBackupDir } from '../../backup/places.ts'
import type { RestoreResult } from '../../backup/restore.ts'
import {
  createBackupInWorker,
  restoreBackupInWorker,
  validateBackupInWorker,
} from '../../backup/workerQueue.ts'
import { statOf } from '../../db/files.ts'
import type { Ctx } from '../../http/context.ts'
import { contentDisposition, sendFile } from '../../http/files.ts'
import { Refusal } from '../../http/refusal.ts'
import { decodedId } from '../../http/routes.ts'
import { auditAdministratorAction } from '../frame.ts'
import { rememberVerifiedBackup } from './latestBackup.ts'

export interface ManualBackup {
  success: true
  message: string
  filename: string
  filePath: string
  backup: BackupCreationResult
}

export async function triggerManualBackup(ctx: Ctx): Promise<ManualBackup> {
  const backup = await asBadRequest(createBackupInWorker())
  const { fileName, filePath, warning } = backup
  rememberVerifiedBackup(filePath)
  auditBackup(ctx, 'SUPER_ADMIN_MANUAL_BACKUP', fileName, { destination: filePath })
  return {
    success: true,
    message: `تم إنشاء النسخة الاحتياطية بنجاح والتحقق من سلامتها. ${warning}`.trim(),
    filename: fileName,
    filePath,
    backup,
  }
}

export async function downloadBackup(ctx: Ctx): Promise<void> {
  const file = findBackup(decodedId(ctx))
  const headers = {
    'Content-Type': 'application/octet-stream',
    'Content-Disposition': contentDisposition(basename(file ?? '')),
    'Cache-Control': 'no-store',
  }
  if (!file || !(await sendFile(ctx.res, file, headers)))
    throw new Refusal('ملف النسخة الاحتياطية غير موجود على الخادم.', { status: 404 })
}

/** Uses only the last part of the name, so that no file outside the backup folder can be reached. */
function findBackup(name: string): string | undefined {
  const file = join(getDefaultBackupDir(), basename(name))
  return statOf(file)?.isFile() ? file : undefined
}

export interface RestoreResponse {
  success: true
  message: string
  details: RestoreResult
}

/** Replaces the database with a backup: a named one of the backup folder, or else the uploaded one. */
export async function restoreBackup(ctx: Ctx): Promise<RestoreResponse> {
  const { filename, backupBase64 } = ctx.body
  if ([filename, backupBase64].some((sent) => sent && typeof sent !== 'string'))
    throw new Refusal('اسم ملف النسخة الاحتياطية ومحتواه يجب أن يكونا نصاً.')
  if (filename) {
    const file = findBackup(String(filename))
    if (file) return restoreFrom(ctx, file)
    const name = basename(String(filename))
    throw new Refusal(`ملف النسخة الاحتياطية "${name}" غير موجود في مجلد النسخ الاحتياطية.`)
  }
  if (!backupBase64) throw new Refusal('يرجى تحديد اسم ملف النسخة الاحتياطية أو رفع ملف النسخة.')
  return withUpload(Buffer.from(String(backupBase64), 'base64'), (file) => restoreFrom(ctx, file))
}

/** Keeps the uploaded file in the temporary folder only while `work` runs. */
async function withUpload<T>(content: Buffer, work: (file: string) => Promise<T>): Promise<T> {
  const name = `qorvelium_upload_restore_${Date.now()}_${randomBytes(4).toString('hex')}.qvlt`
  const file = join(tmpdir(), name)
  try {
    await writeFile(file, content, { mode: 0o600, flag: 'wx' })
    return await work(file)
  } finally {
    await rm(file, { force: true }).catch(() => {})
  }
}

async function restoreFrom(ctx: Ctx, file: string): Promise<RestoreResponse> {
  const password = typeof ctx.body.password === 'string' ? ctx.body.password : ''
  const check = await asBadRequest(validateBackupInWorker(file, password))
  if (!check.valid)
    throw new Refusal(`ملف النسخة الاحتياطية غير صالح: ${check.error}`, {
      code: check.requiresPassword && PASSWORD_REQUIRED,
    })
  const details = await asBadRequest(restoreBackupInWorker(file, password))
  const safety = details.safetyBackupPath
  auditBackup(ctx, 'DATABASE_RESTORED', basename(file), {
    source: basename(file),
    safety_backup: safety ? basename(safety) : null,
  })
  return {
    success: true,
    message: 'تمت استعادة قاعدة بيانات المنصة المركزية بنجاح والتحقق من سلامتها.',
    details,
  }
}

/**
 * The backup functions refuse with status 500. Here a user's input is at fault, so the status becomes 400.
 */
async function asBadRequest<T>(work: Promise<T>): Promise<T> {
  try {
    return await work
  } catch (error) {
    throw error instanceof Refusal ? new Refusal(error.message) : error
  }
}

function auditBackup(ctx: Ctx, action: string, entityId: string, facts: object): void {
  const newValues = { ...facts, status: 'SUCCESS' }
  auditAdministratorAction(ctx, { action, module: 'SETTINGS', entityType: 'Backup', entityId, newValues })
}
