import assert from 'node:assert/strict'
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { describe, it } from 'node:test'
import { ADMIN, OTHER_ADMIN, startServer, type TestServer } from '../../tests/harness.ts'
import { appPaths } from '../db/paths.ts'
import type { StorageDetails } from '../db/storageReport.ts'

const { home } = appPaths()

const FORM = {
  company: { nameAr: 'شركة الأفق', email: 'info@ofoq.example' },
  admin: { fullName: 'منى فهمي', username: 'mona', password: 'Ofoq-2026' },
}
const SIGN_IN = { companyEmail: 'info@ofoq.example', username: 'mona', password: 'Ofoq-2026' }

const post = async (server: TestServer, path: string, body: object, headers: Record<string, string> = {}) => {
  const response = await fetch(`${server.url}/api/${path}`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', ...headers },
    body: JSON.stringify(body),
  })
  return {
    status: response.status,
    cookie: response.headers.get('set-cookie') ?? '',
    ...(await response.json()),
  }
}

describe('a machine without a company', () => {
  /** The folder for the company's data, and the environment with which the server starts. */
  const machines: [string, string | undefined, Record<string, string>][] = [
    ['in the usual folder', undefined, {}],
    ['in a folder of its own', join(home, 'own'), {}],
    ['in the folder that its environment names', undefined, { QORVELIUM_DATA_DIR: join(home, 'named') }],
  ]
  for (const [index, [name, dataPath, env]] of machines.entries())
    it(`keeps its company ${name} after a restart`, async () => {
      const own = { QORVELIUM_HOME: join(home, `machine${index}`), ...env }
      mkdirSync(own.QORVELIUM_HOME)
      const server = await startServer(own)
      const status = () => server.api<{ needsSetup: boolean }>('GET', 'setup/status', undefined, null)
      assert.equal((await status()).data.needsSetup, true)
      assert.equal((await post(server, 'setup/resume', {})).status, 404)
      assert.equal((await post(server, 'setup/first-run', { action: 'resume' })).status, 400)
      if (env.QORVELIUM_DATA_DIR) {
        const elsewhere = await post(server, 'setup/first-run', {
          ...FORM,
          storage: { dataPath: join(home, 'lost') },
        })
        assert.match(elsewhere.message, /^\[خطوة 2: مسار التخزين\].*named/)
      }

      const made = await post(server, 'setup/first-run', { ...FORM, storage: { dataPath } })
      assert.equal(made.status, 201, made.message)
      assert.match(
        made.cookie,
        new RegExp(`^reduveroz_oveva=${made.data.token}; .*Max-Age=2592000; HttpOnly`),
      )
      assert.equal((await status()).data.needsSetup, false)
      const again = await post(server, 'setup/first-run', {
        ...FORM,
        storage: { dataPath: made.data.dataPath },
      })
      assert.deepEqual([again.status, again.code], [409, 'COMPANY_EXISTS_IN_PATH'])
      await server.stop()

      const restarted = await startServer(own)
      const { data } = await post(restarted, 'license/desktop-login', SIGN_IN)
      assert.equal(data.company.id, made.data.company.id)
    })
})

const server = await startServer()

describe('a server with a company', () => {
  it('can be set up again only from the machine itself or by its own administrator', async () => {
    const body = { path: join(home, 'new') }
    const far = { 'X-Forwarded-For': '10.0.0.9' }
    assert.equal((await post(server, 'setup/validate-directory', body, far)).status, 403)
    const { status, data } = await post(server, 'setup/validate-directory', body)
    assert.deepEqual([status, data], [200, { valid: true, normalizedPath: body.path }])
  })

  it("proposes a folder for another company outside the program's own", async () => {
    const { data } = await server.api<{ suggestedNewDataDir: string }>('GET', 'setup/status', undefined, null)
    assert.equal(data.suggestedNewDataDir, join(home, 'QorveliumERP_Data'))
  })

  it('continues with its company, with or without a cookie', async () => {
    const admin = { username: 'admin', password: 'Nile-2026' }
    const resumed = await post(server, 'setup/resume', { admin })
    const byWizard = await post(server, 'setup/first-run', { admin, resumeExisting: true })
    assert.deepEqual([resumed.status, byWizard.status], [200, 200])
    assert.deepEqual([Boolean(resumed.cookie), Boolean(byWizard.cookie)], [true, false])
  })

  it('shows the location of its data only to its own administrator', async () => {
    const report = (userId: string | null) =>
      server.api<{ database: { integrityStatus: string } }>('GET', 'storage/config', undefined, userId)
    assert.deepEqual([(await report(null)).status, (await report(OTHER_ADMIN)).status], [401, 403])
    assert.equal((await report(ADMIN)).data.database.integrityStatus, 'ok')
    const atOnce = await server.api<StorageDetails>('GET', 'storage/config?integrity=later')
    assert.deepEqual([atOnce.data.database.integrityStatus, atOnce.data.database.exists], ['', true])
  })

  it('accepts new companies', async () => {
    const form = { fullName: 'سارة', email: 'sara@example.com', password: 'Sara-2026', companyName: 'النور' }
    const { status, cookie, data } = await post(server, 'auth/register', form, {
      'X-Client-Timezone': 'Asia/Dubai',
    })
    assert.equal(status, 201)
    assert.match(cookie, new RegExp(`^reduveroz_oveva=${data.token}; .*Max-Age=86400`))
  })
})
