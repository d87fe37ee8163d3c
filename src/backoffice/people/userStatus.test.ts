import assert from 'node:assert/strict'
import { copyFileSync } from 'node:fs'
import { it } from 'node:test'
import { separateFiles } from '../../../tests/files.ts'
import {
  ADMIN,
  CLERK,
  COMPANY,
  ctxOf,
  OTHER_ADMIN,
  OTHER_COMPANY,
  PASSWORD,
  PLATFORM_ADMIN,
} from '../../../tests/harness.ts'
import { createCustomRole, updateRolePermissions } from '../../company/roles.ts'
import { createCompanyUser, updateCompanyUser } from '../../company/userMaintenance.ts'
import { closeDatabase, DEFAULT_DB_PATH, db } from '../../db/connections.ts'
import { getCompanyDeletionPreview } from '../companies/deletion/preview.ts'
import { getPlatformStats } from '../companies/figures.ts'
import { getCompanyDetails, listCompanies } from '../companies/reading.ts'
import { getUserDetails, listAllUsers } from './directory.ts'
import { updateUserStatus } from './userChanges.ts'
import { getUserPermissions } from './userPermissions.ts'

const KEYS = ['sales.invoice.view', 'sales.invoice.create']
const office = (query: Record<string, string> = {}) => ctxOf(PLATFORM_ADMIN, {}, {}, query)

/** Everything that the console shows about users and their rights. */
function figures(people: readonly string[]) {
  const { totalUsers, activeUsers, suspendedUsers, adminUsers, tenantUsers } = getPlatformStats(office())
  const listed = (query: Record<string, string>) => {
    const { users, pagination } = listAllUsers(office(query))
    const facts = users.map(({ id, status, role_name, permissions_count }) => [
      id,
      status,
      role_name,
      permissions_count,
    ])
    return [pagination.total, facts.sort()]
  }
  const { stats, summary, users } = getCompanyDeletionPreview(COMPANY)
  return {
    overview: { totalUsers, activeUsers, suspendedUsers, adminUsers, tenantUsers },
    lists: ['', 'ACTIVE', 'SUSPENDED', 'DISABLED'].map((status) => listed({ status })),
    companies: listCompanies(office()).companies.map(({ id, user_count }) => [id, user_count]),
    details: getCompanyDetails(COMPANY).users.map(({ id, status, role_name }) => [id, status, role_name]),
    deletion: [stats.usersCount, 'usersCount' in summary && summary.usersCount, users],
    rights: people.map((id) => {
      const { user, grantedPermissionsCount, totalPermissions } = getUserPermissions(getUserDetails(id))
      return [id, user.status, user.role_name, grantedPermissionsCount, totalPermissions > 100]
    }),
  }
}

it('shows the same users and rights whether or not the company has a file of its own', () => {
  separateFiles()
  const warehouseRole = createCustomRole(ctxOf(), { name: 'أمين المستودع', permissions: KEYS }).id
  updateRolePermissions(ctxOf(), 'role_accountant', KEYS.slice(1))
  const addUser = (username: string, roleId: string) =>
    createCompanyUser(ctxOf(), { name: username, username, password: PASSWORD, roleId }).id
  const stopped = addUser('stopped', warehouseRole)
  const shutOut = addUser('shut.out', 'role_accountant')
  updateCompanyUser(ctxOf(), CLERK, { roleId: warehouseRole })
  updateCompanyUser(ctxOf(), stopped, { status: 'DISABLED' })
  updateUserStatus(ctxOf(PLATFORM_ADMIN, { status: 'SUSPENDED' }), getUserDetails(shutOut))
  const people = [ADMIN, CLERK, stopped, shutOut, OTHER_ADMIN, PLATFORM_ADMIN]
  const withTwoFiles = figures(people)

  assert.deepEqual(withTwoFiles.rights.slice(1, 4), [
    [CLERK, 'ACTIVE', 'أمين المستودع', 2, true],
    [stopped, 'DISABLED', 'أمين المستودع', 2, true],
    [shutOut, 'SUSPENDED', db.get("SELECT name FROM roles WHERE id = 'role_accountant'")?.name, 1, true],
  ])
  assert.equal(withTwoFiles.overview.suspendedUsers, 2)
  assert.deepEqual(withTwoFiles.deletion.slice(0, 2), [4, 4])

  const companyFile = db.getActivePath()
  closeDatabase()
  copyFileSync(companyFile, DEFAULT_DB_PATH)
  db.switchPath(DEFAULT_DB_PATH)
  assert.deepEqual(figures(people), withTwoFiles)
  assert.ok(db.get('SELECT 1 FROM companies WHERE id = ?', OTHER_COMPANY))
})
