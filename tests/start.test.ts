/** The start of the server when it cannot open the books, or must not open them yet. */
import assert from 'node:assert/strict'
import { cpSync, existsSync, mkdirSync, readdirSync, readFileSync, utimesSync, writeFileSync } from 'node:fs'
import { delimiter, dirname, join } from 'node:path'
import { it } from 'node:test'
import { explainFailedStart } from '../src/backup/failedStart.ts'
import { Connection } from '../src/db/connection.ts'
import { db } from '../src/db/connections.ts'
import { MOVED_NOTICE } from '../src/db/dataLocation.ts'
import { recordedVersion } from '../src/db/migrations/engine.ts'
import { appPaths } from '../src/db/paths.ts'
import { replaceFs } from './files.ts'
import { startServer } from './harness.ts'
import { notOnWindows } from './platform.ts'
import { waitUntil } from './waiting.ts'

const { home } = appPaths()

/** Creates a home folder whose configuration names the folder with the books. */
function homeFor(dataPath: string): string {
  const place = join(dataPath, 'home')
  mkdirSync(join(place, 'data'), { recursive: true })
  const config = { isConfigured: true, dataPath, activeCompanyId: 'comp' }
  writeFileSync(join(place, 'data', 'config.json'), JSON.stringify(config))
  return place
}

async function readFailurePage(env: Record<string, string>): Promise<string> {
  const server = await startServer(env)
  const health = await fetch(`${server.url}/api/health`)
  const page = await fetch(`${server.url}/desktop-login`)
  const text = await page.text()
  await server.stop()
  assert.deepEqual([health.status, page.status], [200, 503])
  return text
}

it('shows where missing or damaged books should be, and how to restore a backup', async () => {
  const folder = join(home, 'books')
  const env = { QORVELIUM_HOME: homeFor(folder) }
  writeFileSync(join(env.QORVELIUM_HOME, 'data', MOVED_NOTICE), '')
  const missing = await readFailurePage(env)
  assert.ok(!missing.includes(MOVED_NOTICE), 'Without the notice, the old copy beside it would be opened.')
  const file = join(folder, 'database', 'qorvelium.db')
  for (const told of ['لم يُعثر على بيانات المنشأة', file, 'config.json', 'first-run', 'فتح منشأة موجودة'])
    assert.ok(missing.replaceAll('&amp;', '&').includes(told), told)

  mkdirSync(join(folder, 'database', 'backups'), { recursive: true })
  writeFileSync(join(folder, 'database', 'backups', 'of-monday.qvlt'), '')
  for (const content of ['no database at all, but long enough to have a header of its own'.repeat(100), '']) {
    writeFileSync(file, content)
    const damaged = await readFailurePage(env)
    for (const told of ['تالفة', 'انقل الملف التالف', 'of-monday.qvlt'])
      assert.ok(damaged.includes(told), told)
  }
})

it('asks for space on a full disk, not for a restore', () => {
  for (const code of ['ENOSPC', 'SQLITE_FULL', 'SQLITE_IOERR_SHMSIZE']) {
    const { reason, lists = [] } = explainFailedStart(Object.assign(new Error(code), { code }))
    assert.match(reason, /مساحة كافية/)
    assert.deepEqual(
      lists.map(({ heading }) => heading),
      ['مكان قاعدة البيانات'],
    )
  }
})

it('makes room on a disk that daily backups have filled, so that users can work', async () => {
  const folder = join(home, 'full disk')
  const backups = join(folder, 'database', 'backups')
  mkdirSync(backups, { recursive: true })
  for (const day of [1, 2, 3, 4]) {
    const file = join(backups, `QORVELIUM_AutoDaily_${day}.qvlt`)
    writeFileSync(file, 'a backup')
    utimesSync(file, day, day)
  }
  db.checkpointWal()
  cpSync(db.getActivePath(), join(folder, 'database', 'qorvelium.db'))
  const fullDisk = `import fs from 'node:fs'
    import { syncBuiltinESMExports } from 'node:module'
    fs.statfsSync = () => ({ blocks: 1e9, bavail: 0, bsize: 1 })
    syncBuiltinESMExports()`
  const NODE_OPTIONS = `--import data:text/javascript,${encodeURIComponent(fullDisk)}`
  await (await startServer({ QORVELIUM_DATA_DIR: folder, NODE_OPTIONS })).stop()
  assert.deepEqual(readdirSync(backups).sort(), ['QORVELIUM_AutoDaily_3.qvlt', 'QORVELIUM_AutoDaily_4.qvlt'])
})

it('asks for permission if the books belong to another user of the computer, and not to set them up again', (test) => {
  const openSync = () => {
    throw Object.assign(new Error('no'), { code: 'EACCES' })
  }
  replaceFs(test, { openSync })
  const { reason, lists = [] } = explainFailedStart(new Error('no database there'))
  assert.match(reason, /صلاحية/)
  assert.deepEqual(lists.length, 1)
})

it('names the database whose disk is full, because that of the company may be on another disk', (test) => {
  const own = db.getActivePath()
  const company = join(home, 'other disk', 'qorvelium.db')
  mkdirSync(dirname(company))
  writeFileSync(company, '')
  process.env.QORVELIUM_DATA_DIR = dirname(company)
  let full = ''
  replaceFs(test, {
    statfsSync: (folder: string) => ({
      blocks: 1000,
      bsize: 4096,
      bavail: folder === dirname(full) ? 0 : 500,
    }),
  })
  for (full of [own, company]) {
    const { lists = [] } = explainFailedStart(Object.assign(new Error('full'), { code: 'SQLITE_FULL' }))
    assert.ok(lists[0]?.items[0]?.includes(full), full)
  }
  delete process.env.QORVELIUM_DATA_DIR
})

it('does not migrate books that another program has open, and migrates them at the next start', async () => {
  const folder = join(home, 'open')
  mkdirSync(folder)
  const file = join(folder, 'qorvelium.db')
  db.checkpointWal()
  cpSync(db.getActivePath(), file)
  const other = new Connection(file, ['journal_mode = WAL'])
  const latest = recordedVersion(other)
  other.run('DELETE FROM schema_migrations WHERE version = ?', latest)
  assert.match(await readFailurePage({ QORVELIUM_DATA_DIR: folder }), /مفتوحة الآن في برنامج آخر/)
  assert.notEqual(recordedVersion(other), latest)
  other.close()
  await (await startServer({ QORVELIUM_DATA_DIR: folder })).stop()
  const updated = new Connection(file, [])
  assert.equal(recordedVersion(updated), latest)
  updated.close()
})

it(
  'a second start leaves the running server alone, and opens its page if it should open a browser',
  notOnWindows,
  async () => {
    const { url } = await startServer()
    const { port } = new URL(url)
    const runningRestore = join(appPaths().dataDir, 'qorvelium_restore_staging_1')
    mkdirSync(runningRestore)
    await assert.rejects(startServer({ PORT: port, HOST: '' }), /ended with 1:.*already occupied/s)

    const commands = join(home, 'bin')
    const opened = join(home, 'opened')
    mkdirSync(commands)
    writeFileSync(join(commands, 'xdg-open'), `#!/bin/sh\necho "$1" > "${opened}"\n`, { mode: 0o755 })
    const env = { PORT: port, HOST: '', OPEN_BROWSER: '1', PATH: commands + delimiter + process.env.PATH }
    await assert.rejects(startServer(env), /ended with 0:.*running already/s)
    await waitUntil(
      () => existsSync(opened) && readFileSync(opened, 'utf8') === `http://localhost:${port}/\n`,
    )
    assert.ok(existsSync(runningRestore))
  },
)
