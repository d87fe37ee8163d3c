import { companiesInScope } from '../../../core/administrators.ts'
import { centralDb } from '../../db/connections.ts'
import { type DatabaseFileInfo, getPlatformDatabaseMetrics } from '../../db/databaseMetrics.ts'
import { and } from '../../db/sql.ts'
import type { Ctx } from '../../http/context.ts'
import { inScope, LIVE_COMPANY } from '../frame.ts'
import { EFFECTIVE_STATUS, queryUsers, USERS_WITH_STATUS } from '../people/userStatus.ts'
import { reconcileStaleTombstones } from './deletion/records.ts'

/**
 * Counts only companies and users that the administrator may access. The storage figures cover the whole
 * platform.
 */
export function getPlatformStats({ user }: Ctx) {
  reconcileStaleTombstones()
  const scope = companiesInScope(user)
  const { total, primary, central, ...storage } = getPlatformDatabaseMetrics()
  return {
    ...countCompanies(scope),
    ...countUsers(scope),
    totalStorageGb: storage.totalStorageGb,
    totalStorageDisplay: storage.totalStorageDisplay,
    storageSubtitle: storage.storageSubtitle,
    dbMetrics: { primary: sizeOf(primary), central: sizeOf(central), totalMb: total.totalMb },
  }
}

export type PlatformStats = ReturnType<typeof getPlatformStats>

type Scope = readonly string[] | null

interface CompanyFigures {
  totalCompanies: number
  activeCompanies: number
  suspendedCompanies: number
}

function countCompanies(scope: Scope): CompanyFigures {
  const where = and({ sql: LIVE_COMPANY, params: [] }, inScope('c.id', scope))
  return centralDb.get<CompanyFigures>(
    `SELECT COUNT(*) AS totalCompanies, COUNT(*) FILTER (WHERE c.status = 'ACTIVE') AS activeCompanies,
       COUNT(*) FILTER (WHERE c.status = 'SUSPENDED') AS suspendedCompanies
     FROM companies c WHERE ${where.sql}`,
    ...where.params,
  ) as CompanyFigures
}

interface UserFigures {
  totalUsers: number
  activeUsers: number
  suspendedUsers: number
  adminUsers: number
  tenantUsers: number
}

/** Platform administrators are counted only for readers who may access all companies. */
function countUsers(scope: Scope): UserFigures {
  const isAdmin = 'u.is_super_admin IS 1'
  const counted = scope ? `NOT ${isAdmin} AND ${LIVE_COMPANY}` : `${isAdmin} OR (${LIVE_COMPANY})`
  const where = and({ sql: counted, params: [] }, inScope('c.id', scope))
  const [figures] = queryUsers<UserFigures>(
    `SELECT COUNT(*) AS totalUsers, COUNT(*) FILTER (WHERE ${EFFECTIVE_STATUS} = 'ACTIVE') AS activeUsers,
       COUNT(*) FILTER (WHERE ${EFFECTIVE_STATUS} IS NOT 'ACTIVE') AS suspendedUsers,
       COUNT(*) FILTER (WHERE ${isAdmin}) AS adminUsers, COUNT(*) FILTER (WHERE NOT ${isAdmin}) AS tenantUsers
     FROM ${USERS_WITH_STATUS} LEFT JOIN companies c ON c.id = u.company_id
     WHERE ${EFFECTIVE_STATUS} IS NOT 'DELETED' AND ${where.sql}`,
    ...where.params,
  )
  return figures as UserFigures
}

const sizeOf = ({ name, totalMb, baseMb, walMb, formattedTotal }: DatabaseFileInfo) => ({
  name,
  sizeMb: totalMb,
  baseMb,
  walMb,
  formatted: formattedTotal,
})
