import { existsSync } from 'node:fs'
import { getInstallation, type Installation, WAS_SET_UP } from '../access/installation.ts'
import { REAL_COMPANY } from '../access/signIn.ts'
import type { Company } from '../access/types.ts'
import { db } from '../db/connections.ts'
import { dataConfigService } from '../db/dataLocation.ts'
import { hasTable } from '../db/schema.ts'
import { getStorageDetails } from '../db/storageReport.ts'
import { restoreLostConfiguration } from './configuration.ts'
import { proposedFolder } from './folder.ts'
import type { SetupStatus } from './types.ts'

/** The state of the setup. If users can work here, no setup is needed, even if config.json says otherwise. */
export function getSetupStatus(): SetupStatus {
  const stored = readDatabase()
  const { isConfigured, company, owner } = stored
  if (isConfigured && owner) restoreLostConfiguration(owner)
  return {
    isConfigured,
    needsSetup: !isConfigured,
    checks: {
      databaseInitialized: stored.hasTables,
      validCompanyExists: stored.hasCompany,
      adminAccountExists: stored.hasUsers,
      configMarked: dataConfigService.config.isConfigured === true || isConfigured,
      dbMarked: owner !== undefined || isConfigured,
    },
    companyCount: stored.companyCount,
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
  /** The company that went through the setup, and did not only sign up. */
  owner?: Pick<Company, 'id' | 'name' | 'email'>
}

/** For a database that is empty or cannot be read. */
const EMPTY_DATABASE: Found = {
  isConfigured: false,
  hasCompany: false,
  company: null,
  hasUsers: false,
  hasTables: false,
  companyCount: 0,
}

function readDatabase(): Found {
  try {
    if (!existsSync(db.getActivePath()) || !hasTable(db, 'companies')) return EMPTY_DATABASE
    const companies = db.get<{ count: number }>(
      `SELECT COUNT(*) AS count FROM companies c WHERE ${REAL_COMPANY}`,
    )
    const owner = db.get<NonNullable<Found['owner']>>(
      `SELECT id, name, email FROM companies c WHERE ${REAL_COMPANY} AND ${WAS_SET_UP} ORDER BY datetime(created_at) LIMIT 1`,
    )
    return {
      ...getInstallation(),
      hasTables: true,
      companyCount: companies?.count ?? 0,
      owner,
    }
  } catch (error) {
    console.error('[Setup] The database could not be read:', (error as Error).message)
    return EMPTY_DATABASE
  }
}
