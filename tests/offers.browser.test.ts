/** Nobody is led to what the server refuses him: each role opens all that the pages offer it. */
import assert from 'node:assert/strict'
import { describe, it } from 'node:test'
import { PERMISSIONS, roleRow, SYSTEM_ROLES } from '../src/db/permissionCatalogue.ts'
import { insertRow } from '../src/db/rows.ts'
import { COMPANY, startServer } from './harness.ts'
import { openWalker, type Walker } from './walk.ts'
import './workshop.ts'

/** Somebody who records attendance and sees nothing else of the staff. */
const TIMEKEEPER = 'role_timekeeper'
const ROLES = [...SYSTEM_ROLES.map((role) => roleRow(role).id), TIMEKEEPER]

insertRow('roles', { id: TIMEKEEPER, company_id: COMPANY, name: 'مسجل الحضور', code: 'TIMEKEEPER' })
for (const { id } of PERMISSIONS.filter(({ resource }) => resource === 'attendance'))
  insertRow('role_permissions', { id: `rp_${id}`, role_id: TIMEKEEPER, permission_id: id })

/** Somebody who holds that role and nothing else. */
function holderOf(role_id: string): string {
  const id = `user_${role_id}`
  insertRow('users', { id, company_id: COMPANY, name: id, username: id, email: id, status: 'ACTIVE' })
  insertRow('user_roles', { id, user_id: id, role_id })
  return id
}

const { url } = await startServer()

/** Presses all that fit, one after the other. */
async function pressEach(walker: Walker, selector: string): Promise<void> {
  const offered = walker.page.locator(selector)
  for (let i = 0; i < (await offered.count()); i++) {
    await walker.press(offered.nth(i))
    await walker.leave()
  }
}

// All at once would keep each other waiting on a machine that is busy.
describe('the pages offer only what the server gives', { concurrency: 4 }, () => {
  for (const role of ROLES)
    it(`to ${role}`, async () => {
      const walker = await openWalker(url, holderOf(role))
      const { page } = walker
      const refusals: string[] = []
      page.on('response', (answer) => {
        if (answer.status() === 403) refusals.push(`${page.url()}: ${answer.url()}`)
      })
      walker.onWrite = (route) => route.continue()
      for (const screen of await walker.begin()) {
        await walker.onTabs(screen, () =>
          pressEach(walker, '.view tbody tr:first-child [data-act-click*=Modal]'),
        )
        await pressEach(walker, '.view .workspace-actions button')
      }
      assert.deepEqual(refusals, [])
      await page.context().close()
    })
})
