import type { ValidBackup } from '../../../../src/backup/contents.ts'
import type { BackupCreationResult } from '../../../../src/backup/create.ts'
import type { RestoreResult } from '../../../../src/backup/restore.ts'
import type { RelocationResult } from '../../../../src/db/relocation.ts'
import type { StorageDetails } from '../../../../src/db/storageReport.ts'
import { type Answer, accepted, bridge, callApi, type Refused, refused } from '../../../kit/index.ts'

/**
 * Requests about the database and its backups. They go through the desktop program where it offers them, else to the
 * server.
 */
export const storageClient = {
  /** Leaves out the integrity check, which reads the whole file. */
  report: (): Promise<Answer<StorageDetails>> => callApi('GET', 'storage/config?integrity=later'),

  /** Includes the integrity check. */
  checkedReport: (): Promise<Answer<StorageDetails>> => callApi('GET', 'storage/config'),

  /** Without a path, the server chooses one in its backup folder. Returns undefined if the user has cancelled. */
  async createBackup(path: string | null = null): Promise<Answer<BackupCreationResult> | undefined> {
    const made = await bridge()?.createBackup?.({ path })
    if (!made) return callApi('POST', 'storage/backup/create', { destinationPath: path })
    return 'canceled' in made && made.canceled ? undefined : answerOf(made)
  },

  /** Creates a backup in the backup folder without asking for a path. */
  backupNow: (): Promise<Answer<BackupCreationResult>> => callApi('POST', 'storage/backup'),

  /** Only backups of the first format version have a password. */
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
    // The chosen path is on this computer, but in client mode the data is on another one.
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
