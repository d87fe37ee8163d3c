import assert from 'node:assert/strict'
import { it } from 'node:test'
import { ADMIN, CLERK, COMPANY, PLATFORM_ADMIN } from '../../tests/company.ts'
import { db } from '../db/connections.ts'
import { getUserSessionDetails } from './sessions.ts'

const keysOf = (userId: string) => getUserSessionDetails(userId)?.permissions ?? []

it('gives administrators all permissions except those for pay and advances', () => {
  const pay = "module = 'hr' AND resource IN ('advance', 'compensation', 'payroll')"
  const count = (where: string) =>
    db.get<{ n: number }>(`SELECT COUNT(*) AS n FROM permissions WHERE ${where}`)?.n
  assert.ok(count(pay))
  assert.equal(keysOf(ADMIN).length, count(`NOT (${pay})`))
  assert.deepEqual(keysOf(PLATFORM_ADMIN), keysOf(ADMIN))

  const { user } = getUserSessionDetails(PLATFORM_ADMIN) ?? {}
  assert.deepEqual([user?.is_primary_super_admin, user?.admin_permissions], [1, ['*']])
})

it("gives other users their own and their roles' permissions once, but never those for pay", () => {
  const byRole = keysOf(CLERK)
  assert.ok(byRole.includes('sales.invoice.view'))
  const pay = db.get<{ id: string }>(
    "SELECT id FROM permissions WHERE module = 'hr' AND resource = 'payroll'",
  )?.id
  for (const key of ['accounting.journal.post', 'sales.invoice.view', pay])
    db.run(
      'INSERT INTO user_permissions (id, company_id, user_id, permission_id) VALUES (?, ?, ?, ?)',
      `up_${key}`,
      COMPANY,
      CLERK,
      key,
    )
  const keys = keysOf(CLERK)
  assert.deepEqual(keys.slice(0, 2).sort(), ['accounting.journal.post', 'sales.invoice.view'])
  assert.deepEqual(keys.toSorted(), ['accounting.journal.post', ...byRole].sort())
})
