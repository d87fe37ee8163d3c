import { db } from '../db/connections.ts'
import { type DataConfig, dataConfigService } from '../db/dataLocation.ts'
import { Refusal } from '../http/refusal.ts'
import { inArabic } from './trouble.ts'

/**
 * Runs what lets the server work for another company. None of it may wait: no other request gets a turn before the
 * answer. If anything fails, the server goes on with the database and the configuration that it had.
 */
export function changeOver<T>(work: () => T): T {
  const before = { file: db.getActivePath(), config: dataConfigService.config }
  try {
    return work()
  } catch (error) {
    returnTo(before)
    if (error instanceof Refusal) throw error
    console.error('[Setup] The server could not change over:', error)
    // A full disk or a file that is no database: whoever chose the folder has to know.
    throw new Refusal(inArabic(error))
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
