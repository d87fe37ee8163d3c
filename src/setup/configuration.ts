import { nowUtc } from '../../core/dates.ts'
import type { Company } from '../access/types.ts'
import { settings } from '../company/settings.ts'
import { type DataConfig, dataConfigService } from '../db/dataLocation.ts'
import { reasonOf } from '../db/files.ts'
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
 * Notes whom this installation was set up for, where config.json has got lost. The next start opens the folder that it
 * names, so a mere proposal must not become that.
 */
export function noteConfigured(company: Owner): void {
  const { isConfigured, dataPath } = dataConfigService.config
  if (!isConfigured && (!dataPath || isInUse(dataPath))) dataConfigService.saveConfig(ownedBy(company))
}

/**
 * Marks the setup of a company as complete. The next start opens the folder that config.json names, so a file that
 * does not name this one would lose all work until then.
 */
export function markConfigured(company: Owner, dataPath: string): void {
  settings.write(company.id, 'setup_completed', 'true', 'system')
  try {
    dataConfigService.saveConfigStrictly({ ...ownedBy(company), dataPath, configuredAt: nowUtc() })
    if (dataConfigService.loadConfig().activeCompanyId !== company.id) throw new Error('config.json')
  } catch (error) {
    throw new Refusal(`[خطوة 7: حفظ الإعدادات] تعذر حفظ ملف إعدادات النظام: ${reasonOf(error)}`)
  }
}
