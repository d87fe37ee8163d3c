/*
 * Deleting a company writes a backup (`backupFile.ts`), a tombstone as the record of the deletion
 * (`records.ts`), and signed commands by which the workstations wipe their data (`wipeCommands.ts`).
 * Workstations fetch and confirm these commands through `src/platform/commands/deletions.ts`.
 */
import { randomUUID } from 'node:crypto'
import { endSessions } from '../../../access/sessions.ts'
import { createSafetyBackupInWorker, runExclusivelyOnSameData } from '../../../backup/workerQueue.ts'
import { deleteCompanies, deletionSteps } from '../../../db/companyDeletion.ts'
import { centralDb } from '../../../db/connections.ts'
import { explainFileError } from '../../../db/files.ts'
import { updateRow } from '../../../db/rows.ts'
import type { Ctx } from '../../../http/context.ts'
import { Refusal } from '../../../http/refusal.ts'
import { collectInTurns } from '../../../http/turns.ts'
import { type CompanyWorkstation, workstationsOf } from '../../../platform/commands/workstations.ts'
import { type CompanyRecord, findCompany } from '../reading.ts'
import { earlierBackup, writeBackup } from './backupFile.ts'
import { completeDeletion } from './completion.ts'
import { countContents } from './preview.ts'
import {
  type NewTombstone,
  reconcileStaleTombstones,
  saveDeletion,
  type Tombstone,
  tombstoneOf,
} from './records.ts'
import { signWipeCommands } from './wipeCommands.ts'

/**
 * Deletes a company for good. A backup of the whole database, one of the company's own records and the tombstone are
 * written before the first row is deleted, and each step can be repeated: calling this again completes an interrupted
 * deletion. Other companies can work meanwhile, but no other operation on the whole file runs.
 */
export const deleteCompany = (ctx: Ctx, companyId: string) =>
  runExclusivelyOnSameData('backup', async () => {
    // Tombstones of companies that have been reactivated are obsolete.
    reconcileStaleTombstones()
    const company = findCompany(companyId)
    const earlier = tombstoneOf(companyId)
    if (!company) return finishEarlierDeletion(ctx, companyId, earlier)
    assertConfirmed(company, ctx.body)
    try {
      if (!earlierBackup(earlier)) await backUpAllCompanies()
      return await executeDeletion(ctx, company, earlier)
    } catch (error) {
      if (error instanceof Refusal) throw error
      console.error(`[BackOffice] Company ${companyId} not deleted:`, error)
      throw failure(explainFileError(error))
    }
  })

const failure = (message: string): Refusal => new Refusal(message, { code: 'DELETION_FAILED' })

async function backUpAllCompanies(): Promise<void> {
  try {
    await createSafetyBackupInWorker()
  } catch (error) {
    throw failure(`لم يُحذف شيء، لأن النسخة الاحتياطية التي تسبق الحذف لم تُنشأ: ${explainFileError(error)}`)
  }
}

function assertConfirmed(
  { name }: CompanyRecord,
  { confirmedCompanyName, explicitConfirmation }: Ctx['body'],
) {
  const refuse = (message: string) => new Refusal(message, { code: 'VALIDATION_FAILED' })
  if (String(confirmedCompanyName ?? '').trim() !== name.trim())
    throw refuse(`اسم الشركة التأكيدي غير متطابق. يجب كتابة "${name}" بالضبط للمتابعة.`)
  if (explicitConfirmation !== true && explicitConfirmation !== 'true')
    throw refuse('الإقرار الصريح بالموافقة على الحذف الشامل مطلوب.')
}

async function executeDeletion(ctx: Ctx, company: CompanyRecord, earlier: Tombstone | undefined) {
  const workstations = workstationsOf(company.id)
  const summary = summaryOf(company.id, workstations)
  const backup = earlierBackup(earlier) ?? writeBackup(company, ctx.user, summary)

  const deletion = {
    id: earlier?.id ?? `dtomb_${randomUUID()}`,
    company_id: company.id,
    company_name: company.name,
    company_slug: company.slug,
    company_email: company.email,
    deleted_by: ctx.user.id,
    deleted_by_name: ctx.user.username || 'Super Admin',
    backup_reference: backup.reference,
    backup_hash: backup.hash,
    wipe_local_data: isWipeRequested(ctx.body.wipeLocalData) ? 1 : 0,
    affected_devices_count: workstations.length,
    status: workstations.length > 0 ? (earlier?.status ?? 'PENDING_DEVICE_CONFIRMATIONS') : 'COMPLETED',
    details_json: JSON.stringify(summary),
  } satisfies Partial<Tombstone>
  const wipeCommands = signWipeCommands(deletion, workstations, earlier?.signed_wipe_command)
  endSessions({ companyId: company.id })
  // The company's own file keeps the old status. There, the tombstone keeps its users out.
  centralDb.transaction(() => {
    updateRow('companies', company.id, { status: 'DELETED' }, centralDb)
    saveDeletion({ ...deletion, signed_wipe_command: wipeCommands.ofCompany }, wipeCommands.ofWorkstations)
  })

  await purge(company.id)
  completeDeletion(ctx, company.id)
  return resultOf(deletion, summary)
}

function summaryOf(companyId: string, workstations: readonly CompanyWorkstation[]) {
  const { companyUsersCount: usersCount, sessionsCount, ...books } = countContents(companyId)
  const { accountsCount, journalsCount, salesCount, purchasesCount } = books
  const devicesCount = workstations.length
  return { usersCount, devicesCount, sessionsCount, accountsCount, journalsCount, salesCount, purchasesCount }
}

type Summary = ReturnType<typeof summaryOf>

/** The workstations wipe their data unless the request says otherwise. */
const isWipeRequested = (wanted: unknown = true): boolean => [true, 'true', 1, '1'].includes(wanted as string)

async function purge(companyId: string): Promise<void> {
  try {
    await collectInTurns(deletionSteps(centralDb, companyId))
    deleteCompanies(centralDb, [companyId])
  } catch (error) {
    console.error(`[BackOffice] Deletion of company ${companyId} interrupted:`, error)
    throw failure(
      `توقف الحذف قبل أن يكتمل، وحساب الشركة مغلق. كرر الحذف من قائمة الشركات لإكماله (${explainFileError(error)}).`,
    )
  }
}

function resultOf(
  deletion: Omit<NewTombstone, 'signed_wipe_command'>,
  { usersCount, sessionsCount, devicesCount }: Summary,
) {
  const { backup_reference: backupReference, backup_hash: backupSha256 } = deletion
  return {
    success: true,
    companyId: deletion.company_id,
    companyName: deletion.company_name,
    tombstoneId: deletion.id,
    backupFile: backupReference,
    backupSha256,
    localWipeRequested: Boolean(deletion.wipe_local_data),
    offlineDevicesPending: devicesCount,
    deletedCounts: { users: usersCount, sessions: sessionsCount },
    summary: {
      companyPlatformRecords: 'DELETED',
      companySessions: 'INVALIDATED',
      affectedDevicesCount: devicesCount,
      offlineDevicesCount: devicesCount,
      offlineDevicesStatus: devicesCount > 0 ? 'PENDING_CONFIRMATION' : 'NONE',
      localCompanyData: devicesCount > 0 ? 'PENDING_CONFIRMATION' : 'CONFIRMED_DELETED',
      backupReference,
      backupSha256,
      backupVerified: true,
    },
    counts: { usersDeleted: usersCount, sessionsInvalidated: sessionsCount },
  }
}

/**
 * Answers for a company that is already deleted. The remaining steps are repeated in case the server stopped
 * after the purge.
 */
function finishEarlierDeletion(ctx: Ctx, companyId: string, tombstone: Tombstone | undefined) {
  if (!tombstone)
    throw new Refusal(`الشركة المطلوبة غير موجودة في النظام أو تم حذفها مسبقاً (معرف: ${companyId}).`, {
      status: 404,
      code: 'COMPANY_NOT_FOUND',
    })
  try {
    deleteCompanies(centralDb, [companyId])
  } catch (error) {
    console.warn(`[BackOffice] Remaining rows of company ${companyId} not deleted:`, (error as Error).message)
  }
  completeDeletion(ctx, companyId)
  return {
    success: true,
    alreadyDeleted: true,
    companyId,
    companyName: tombstone.company_name,
    tombstoneId: tombstone.id,
    message: 'تم حذف هذه المنشأة مسبقاً وتوجد بالفعل في سجل الشواهد والتعطيل المركزي.',
    summary: {
      companyPlatformRecords: 'DELETED',
      companySessions: 'INVALIDATED',
      offlineDevicesStatus: tombstone.status,
      backupReference: tombstone.backup_reference,
      backupSha256: tombstone.backup_hash,
    },
  }
}
