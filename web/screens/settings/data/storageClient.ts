import type { ValidBackup } from '../../../../src/backup/contents.ts'
import type { BackupCreationResult } from '../../../../src/backup/create.ts'
import type { RestoreResult } from '../../../../src/backup/restore.ts'
import type { RelocationResult } from '../../../../src/db/relocation.ts'
import type { StorageDetails } from '../../../../src/db/storageReport.ts'
import { type Answer, accepted, bridge, callApi, type Refused, refused } from '../../../kit/index.ts'

/** The database and its backups: through the desktop window as far as that offers it, else through the server. */
export const storageClient = {
  /** All but whether the database is sound. */
  report: (): Promise<Answer<StorageDetails>> => callApi('GET', 'storage/config?integrity=later'),

  /** The same with that. The whole file is read for it. */
  checkedReport: (): Promise<Answer<StorageDetails>> => callApi('GET', 'storage/config'),

  /** Without a path the server puts it among its backups. Undefined when the user has called it off. */
  async createBackup(path: string | null = null): Promise<Answer<BackupCreationResult> | undefined> {
    const made = await bridge()?.createBackup?.({ path })
    if (!made) return callApi('POST', 'storage/backup/create', { destinationPath: path })
    return 'canceled' in made && made.canceled ? undefined : answerOf(made)
  },

  /** Puts a backup beside the others without asking anything. */
  backupNow: (): Promise<Answer<BackupCreationResult>> => callApi('POST', 'storage/backup'),

  /** Only backups of the first version have a password. */
  async validate(filePath: string, password: string): Promise<Answer<ValidBackup>> {
    const found = await bridge()?.validateBackup?.(filePath, password)
    if (!found) return callApi('POST', 'storage/backup/validate', { filePath, password })
    return found.valid
      ? accepted(found)
      : refused(found.error, found.requiresPassword ? 'PASSWORD_REQUIRED' : '', 400)
  },

  async restore(filePath: string, password: string): Promise<Answer<RestoreResult>> {
    const restored = await bridge()?.restoreBackup?.(filePath, password)
    return restored ? answerOf(restored) : callApi('POST', 'storage/backup/restore', { filePath, password })
  },

  migrate: async (newPath: string): Promise<Answer<RelocationResult>> => {
    // A path that is typed or chosen in the window means this computer's disks; the server has others.
    const known = await bridge()?.getNetworkConfig?.()
    return known?.config?.mode === 'client'
      ? refused('بيانات الشركة محفوظة على الجهاز الرئيسي. يرجى نقلها من ذلك الجهاز.')
      : callApi('POST', 'storage/migrate', { newPath })
  },

  async openFolder(folderPath: string): Promise<Answer<unknown>> {
    const opened = await bridge()?.openDataFolder?.(folderPath)
    if (!opened) return callApi('POST', 'storage/open-folder', { folderPath })
    return opened.success ? accepted(opened) : refused(opened.error ?? '')
  },
}

const answerOf = <T extends { success: true }>(result: T | Refused): Answer<T> =>
  result.success ? accepted(result) : refused(result.error ?? '', result.code)
