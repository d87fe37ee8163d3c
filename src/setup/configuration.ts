import { nowUtc } from '../../core/dates.ts'
import type { Company } from '../access/types.ts'
import { settings } from '../company/settings.ts'
import { db } from '../db/connections.ts'
import { type DataConfig, dataConfigService } from '../db/dataLocation.ts'
import { explainFileError } from '../db/files.ts'
import { Refusal } from '../http/refusal.ts'
import { isInUse } from './folder.ts'

type Owner = Pick<Company, 'id' | 'name' | 'email'>

const ownedBy = ({ id, name, email }: Owner): DataConfig => ({
  isConfigured: true,
  activeCompanyId: id,
  activeCompanyName: name,
  activeCompanyEmail: email,
})

/**
 * Restores a lost config.json with the company for which this installation was set up, and replaces a company that is gone
 * since a backup was restored. The next start opens the folder named there, so nothing is saved while that folder is only a
 * proposal.
 */
export function restoreLostConfiguration(company: Owner): void {
  const { isConfigured, dataPath, activeCompanyId } = dataConfigService.config
  const isGone = activeCompanyId && !db.get('SELECT 1 FROM companies WHERE id = ?', activeCompanyId)
  if ((!isConfigured || isGone) && (!dataPath || isInUse(dataPath)))
    dataConfigService.saveConfig(ownedBy(company))
}

/**
 * Marks the setup of a company as complete. Throws if config.json does not name the company afterwards,
 * because the next start would then open another folder and lose all work until then.
 */
export function markConfigured(
  company: Owner,
  { dataPath, isOwner }: { dataPath: string; isOwner: boolean },
): void {
  if (isOwner) settings.write(company.id, 'setup_completed', 'true', 'system')
  // After a power cut, config.json would otherwise name a new folder whose database had not reached the disk yet.
  db.checkpointWal()
  try {
    dataConfigService.saveConfigStrictly({ ...ownedBy(company), dataPath, configuredAt: nowUtc() })
    if (dataConfigService.loadConfig().activeCompanyId !== company.id) throw new Error('config.json')
  } catch (error) {
    throw new Refusal(`[خطوة 7: حفظ الإعدادات] تعذر حفظ ملف إعدادات النظام: ${explainFileError(error)}`)
  }
}
