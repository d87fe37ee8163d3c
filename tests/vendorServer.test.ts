/**
 * The vendor's own server: the platform and all companies share one database file, and customers sign up
 * themselves.
 */
import assert from 'node:assert/strict'
import { cpSync, existsSync, mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { it } from 'node:test'
import { appPaths } from '../src/db/paths.ts'
import { startServer, type TestServer } from './harness.ts'

const PASSWORD = 'Vendor-2026'
const env = {
  QORVELIUM_HOME: join(appPaths().home, 'vendor'),
  QORVELIUM_SUPERADMIN_EMAIL: 'vendor@platform.example',
  QORVELIUM_SUPERADMIN_PASSWORD: PASSWORD,
}
mkdirSync(env.QORVELIUM_HOME)

interface Reply {
  status: number
  message: string
  code?: string
  // biome-ignore lint/suspicious/noExplicitAny: the answers of many routes
  data: any
}

async function call(
  server: TestServer,
  method: string,
  path: string,
  token?: string,
  body?: object,
): Promise<Reply> {
  const headers = { 'Content-Type': 'application/json', ...(token && { Authorization: `Bearer ${token}` }) }
  const answer = await fetch(`${server.url}/api/${path}`, {
    method,
    headers,
    body: body && JSON.stringify(body),
  })
  return { ...((await answer.json()) as Reply), status: answer.status }
}

const signUp = (server: TestServer, name: string) =>
  call(server, 'POST', 'auth/register', undefined, {
    fullName: name,
    email: `${name}@example.com`,
    password: PASSWORD,
    companyName: name,
  })
const signIn = (server: TestServer, name: string) =>
  call(server, 'POST', 'license/desktop-login', undefined, {
    companyEmail: `${name}@example.com`,
    username: name,
    password: PASSWORD,
  })
const signInVendor = async (server: TestServer) =>
  (
    await call(server, 'POST', 'superadmin/login', undefined, {
      identifier: 'superadmin',
      password: PASSWORD,
    })
  ).data.token as string

it('gives no customer control of the installation, and keeps a company suspended when a backup is restored', async () => {
  let server = await startServer(env)
  const first = (await signUp(server, 'first')).data
  const second = (await signUp(server, 'second')).data
  const { data: status } = await call(server, 'GET', 'setup/status')
  assert.equal(status.isConfigured, true)
  assert.ok(Object.values(status.checks).every(Boolean))
  for (const path of ['setup/status', 'lan/status', 'lan/pairing-info'])
    assert.doesNotMatch(JSON.stringify(await call(server, 'GET', path)), /first|second/, path)
  for (const [path, method] of Object.entries({ 'storage/backup': 'POST', 'storage/config': 'GET' }))
    assert.equal((await call(server, method, path, first.token)).status, 403, path)
  // Not even at the machine itself: a setup would lock all customers out.
  assert.equal(status.maySetUp, false)
  const folder = join(env.QORVELIUM_HOME, 'own')
  const own = { company: { nameAr: 'x', email: 'own@example.com' }, storage: { dataPath: folder } }
  const admin = { fullName: 'own', username: 'own', password: PASSWORD }
  assert.equal((await call(server, 'POST', 'setup/first-run', undefined, { ...own, admin })).status, 403)
  assert.ok(!existsSync(join(env.QORVELIUM_HOME, 'data', 'config.json')))
  await server.stop()

  server = await startServer(env)
  const again = await signIn(server, 'first')
  assert.equal((await call(server, 'POST', 'storage/backup', again.data.token)).status, 403)
  const vendorToken = await signInVendor(server)
  const backup = await call(server, 'POST', 'superadmin/settings/backup', vendorToken)
  const close = { status: 'SUSPENDED', reason: 'x' }
  assert.equal(
    (await call(server, 'PUT', `superadmin/companies/${second.company.id}/status`, vendorToken, close))
      .status,
    200,
  )
  assert.equal((await signUp(server, 'third')).status, 201)
  const { filename } = backup.data
  assert.equal(
    (await call(server, 'POST', 'superadmin/settings/restore', vendorToken, { filename })).status,
    200,
  )
  assert.deepEqual(
    [
      (await signIn(server, 'first')).status,
      (await signIn(server, 'second')).code,
      (await signUp(server, 'third')).status,
    ],
    [200, 'COMPANY_SUSPENDED', 201],
  )
})

it('moves to another disk with its customers, and refuses them if an empty folder or a copy is open', async () => {
  const home = join(env.QORVELIUM_HOME, 'moved')
  const [moved, empty] = [join(home, 'large disk'), join(home, 'empty')]
  for (const folder of [home, empty]) mkdirSync(folder)
  const start = (QORVELIUM_DATA_DIR = '') => startServer({ ...env, QORVELIUM_HOME: home, QORVELIUM_DATA_DIR })
  let server = await start()
  await signUp(server, 'first')
  await server.stop()

  server = await start(empty)
  assert.equal((await fetch(`${server.url}/register`)).status, 503)
  await server.stop()

  cpSync(join(home, 'data'), moved, { recursive: true })
  server = await start(moved)
  assert.equal((await signUp(server, 'second')).status, 201)
  for (const name of ['first', 'second']) assert.equal((await signIn(server, name)).status, 200, name)
  await server.stop()

  // The folder is no longer named. The program's own file only has a copy of the second customer.
  server = await start()
  assert.equal((await signIn(server, 'second')).code, 'COMPANY_ELSEWHERE')
})
