/** Nobody is led to what the server refuses him: each role opens all that the pages offer it. */
import assert from 'node:assert/strict'
import { before, describe, it } from 'node:test'
import type { Page, Request } from 'playwright-core'
import { PERMISSIONS, roleRow, SYSTEM_ROLES } from '../src/db/permissionCatalogue.ts'
import { insertRow } from '../src/db/rows.ts'
import { COMPANY, openPage, startServer, type TestServer } from './harness.ts'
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

let server: TestServer
before(async () => {
  server = await startServer()
})

/** Opens the application, and tells of all that the server refuses it. */
async function openFor(role: string) {
  const page = await openPage(`${server.url}/locales/ar.json`, holderOf(role))
  const refusals: string[] = []
  const onTheirWay = new Set<Request>()
  page.on('request', (request) => request.resourceType() === 'fetch' && onTheirWay.add(request))
  page.on('requestfailed', (request) => onTheirWay.delete(request))
  page.on('requestfinished', (request) => onTheirWay.delete(request))
  page.on('response', (answer) => {
    if (answer.status() === 403) refusals.push(`${page.url()}: ${answer.url()}`)
  })
  const loading = page.locator('.view [data-state=loading]:visible')
  const loaded = async () => {
    while (onTheirWay.size > 0 || (await loading.count()) > 0)
      await new Promise((next) => setTimeout(next, 20))
  }
  await page.goto(`${server.url}/app`)
  await page.locator('.nav-link').first().waitFor()
  await loaded()
  return { page, refusals, loaded }
}

/** Presses all that fit, one after the other, also below a dialog that has just opened. */
async function pressEach(page: Page, selector: string, opened: () => Promise<unknown>): Promise<void> {
  for (let i = 0; i < (await page.locator(selector).count()); i++) {
    await page.locator(selector).nth(i).dispatchEvent('click')
    await opened()
  }
}

describe('the pages offer only what the server gives', () => {
  for (const role of ROLES)
    it(`to ${role}`, async () => {
      const { page, refusals, loaded } = await openFor(role)
      await pressEach(page, '.nav-link', async () => {
        await loaded()
        const leave = async () => {
          await loaded()
          await page.evaluate('closeModal(true)')
        }
        await pressEach(page, '.view [role=tab]', async () => {
          await loaded()
          await pressEach(page, '.view tbody tr:first-child [data-act-click*=Modal]', leave)
        })
        await pressEach(page, '.view .workspace-actions button', leave)
      })
      assert.deepEqual(refusals, [])
      await page.context().close()
    })
})
