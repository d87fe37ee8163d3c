import { existsSync } from 'node:fs'
import { getInstallation, type Installation } from '../access/installation.ts'
import { REAL_COMPANY } from '../access/signIn.ts'
import { db } from '../db/connections.ts'
import { dataConfigService } from '../db/dataLocation.ts'
import { hasTable } from '../db/schema.ts'
import { getStorageDetails } from '../db/storageReport.ts'
import { noteConfigured } from './configuration.ts'
import { proposedFolder } from './folder.ts'
import type { SetupStatus } from './types.ts'

/** How far this installation is set up. Whoever can work here has been through the setup, whatever config.json says. */
export function getSetupStatus(): SetupStatus {
  const found = readDatabase()
  const { isConfigured, company } = found
  if (isConfigured && company) noteConfigured(company)
  return {
    isConfigured,
    needsSetup: !isConfigured,
    checks: {
      databaseInitialized: found.hasTables,
      validCompanyExists: company !== null,
      adminAccountExists: found.hasUsers,
      configMarked: dataConfigService.config.isConfigured === true,
      dbMarked: found.isMarked || isConfigured,
    },
    companyCount: found.companyCount,
    defaultDataDir: dataConfigService.getDefaultDataDir(),
    suggestedNewDataDir: proposedFolder(),
    currentDataDir: dataConfigService.getDataPath(),
    storageDetails: getStorageDetails(),
    company,
    appVersion: '1.0.0',
  }
}

interface Found extends Installation {
  hasTables: boolean
  companyCount: number
  isMarked: boolean
}

/** What a database says that cannot be read, or that nothing has been written to. */
const NOTHING: Found = {
  isConfigured: false,
  company: null,
  hasUsers: false,
  hasTables: false,
  companyCount: 0,
  isMarked: false,
}

function readDatabase(): Found {
  try {
    if (!existsSync(db.getActivePath()) || !hasTable(db, 'companies')) return NOTHING
    const companies = db.get<{ count: number }>(
      `SELECT COUNT(*) AS count FROM companies c WHERE ${REAL_COMPANY}`,
    )
    const marker = db.get("SELECT setting_value FROM company_settings WHERE setting_key = 'setup_completed'")
    return {
      ...getInstallation(),
      hasTables: true,
      companyCount: companies?.count ?? 0,
      isMarked: marker?.setting_value === 'true',
    }
  } catch (error) {
    console.error('[Setup] The database could not be read:', (error as Error).message)
    return NOTHING
  }
}
