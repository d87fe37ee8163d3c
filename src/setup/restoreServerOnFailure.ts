import { db } from '../db/connections.ts'
import { type DataConfig, dataConfigService } from '../db/dataLocation.ts'
import { Refusal } from '../http/refusal.ts'
import { userMessageOf } from './errorMessages.ts'

/**
 * Runs the steps that make the server work for another company. `work` must not wait for anything, so that no
 * other request is handled before it ends. If it fails, the server returns to its previous database and
 * configuration.
 */
export function restoreServerOnFailure<T>(work: () => T): T {
  const before = { file: db.getActivePath(), config: dataConfigService.config }
  try {
    return work()
  } catch (error) {
    returnTo(before)
    if (error instanceof Refusal) throw error
    console.error('[Setup] The server could not change over:', error)
    // The user needs to know the reason, such as a full disk or a file that is no database, because he has
    // chosen the folder.
    throw new Refusal(userMessageOf(error))
  }
}

function returnTo({ file, config }: { file: string; config: DataConfig }): void {
  if (dataConfigService.config !== config) {
    dataConfigService.config = config
    dataConfigService.saveConfig()
  }
  try {
    if (db.getActivePath() !== file) db.switchPath(file)
  } catch (error) {
    console.error('[Setup] The previous database could not be opened again:', error)
  }
}
