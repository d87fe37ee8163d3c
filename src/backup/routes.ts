import { isCompanyAdmin } from '../../core/permissions.ts'
import { textOf } from '../../core/text.ts'
import { isCompanyHere } from '../access/accounts.ts'
import { requireInstallationAdmin } from '../access/installation.ts'
import { migrateDataDirectory } from '../db/relocation.ts'
import type { Ctx } from '../http/context.ts'
import { endpoint } from '../http/endpoint.ts'
import { type Guard, refuse, requireAuth, requireCompanyAdmin } from '../http/guards.ts'
import { Refusal } from '../http/refusal.ts'
import { route } from '../http/routes.ts'
import type { ValidBackup } from './contents.ts'
import {
  createBackupInWorker,
  getProgress,
  restoreBackupInWorker,
  runExclusivelyOnSameData,
  validateBackupInWorker,
} from './workerQueue.ts'
import './daily.ts'
import { PASSWORD_REQUIRED } from './encryptedPackages.ts'
import { openFolder } from './openFolder.ts'
import { backupNamed } from './places.ts'
import { resetBusinessData } from './reset.ts'
import './safetyCopy.ts'

/** No permission can grant access to a company's settings: only its administrators have it. */
const requireSettings: Guard = (ctx) =>
  isCompanyAdmin(ctx.user, ctx.roles) || refuse(ctx, ['company.settings'])

/** These routes affect all companies in the file. */
const guards = [requireAuth, requireSettings, requireInstallationAdmin]
const options = { onWholeFile: true, message: ({ message }: { message: string }) => message } as const

export const storageRoutes = [
  route('POST', 'storage/migrate', guards, endpoint(migrate, options)),
  route(
    'POST',
    'storage/backup',
    guards,
    endpoint(() => createBackupInWorker(), options),
  ),
  route(
    'POST',
    'storage/backup/create',
    guards,
    endpoint(({ body }) => createBackupInWorker(textOf(body.destinationPath)), options),
  ),
  route('POST', 'storage/backup/validate', guards, endpoint(validate, options)),
  route(
    'POST',
    'storage/backup/restore',
    guards,
    endpoint(({ body }) => restoreBackupInWorker(fileIn(body), passwordOf(body)), options),
  ),
  route(
    'POST',
    'storage/open-folder',
    guards,
    endpoint(({ body }) => openFolder(textOf(body.folderPath) || undefined), {
      message: 'تم فتح المجلد في مستعرض ملفات ويندوز.',
    }),
  ),
  route('GET', 'storage/progress', guards, endpoint(getProgress)),
]

export const resetRoutes = [
  route(
    'POST',
    'reset-business-data',
    requireCompanyAdmin,
    endpoint(resetBusinessData, { message: ({ message }) => message }),
  ),
]

function migrate({ body }: Ctx) {
  if (!body.newPath) throw new Refusal('يرجى تحديد مسار المجلد الجديد.')
  return runExclusivelyOnSameData(undefined, () => migrateDataDirectory(body.newPath))
}

async function validate({ body }: Ctx): Promise<ValidBackup> {
  const result = await validateBackupInWorker(fileIn(body), passwordOf(body))
  if (!result.valid)
    throw new Refusal(result.error, {
      code: result.requiresPassword && PASSWORD_REQUIRED,
      details: { ...result },
    })
  return { ...result, isForeign: result.companyId !== undefined && !isCompanyHere(result.companyId) }
}

const fileIn = ({ filePath }: Ctx['body']): string => backupNamed(textOf(filePath))

const passwordOf = ({ password }: Ctx['body']): string => (typeof password === 'string' ? password : '')
