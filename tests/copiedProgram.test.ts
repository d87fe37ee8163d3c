/** Copies and moves of the program's folder with the books in it, as users do while the program is closed. */
import assert from 'node:assert/strict'
import { cpSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, it } from 'node:test'
import { Connection } from '../src/db/connection.ts'
import { closeDatabase } from '../src/db/connections.ts'
import { appPaths } from '../src/db/paths.ts'
import { type Answer, PASSWORD, startServer, type TestServer } from './harness.ts'

const { home, dataDir } = appPaths()
const user = { companyEmail: 'info@nile.example.com', username: 'admin', password: PASSWORD }
let round = 0
let [original, copy] = ['', '']

async function call<T>(server: TestServer, path: string, body?: object, token = ''): Promise<Answer<T>> {
  const response = await fetch(`${server.url}/api/${path}`, {
    method: body ? 'POST' : 'GET',
    headers: { 'Content-Type': 'application/json', Authorization: `Bearer ${token}` },
    body: body && JSON.stringify(body),
  })
  return (await response.json()) as Answer<T>
}

/**
 * Starts the program in a folder, chooses books if asked, moves them, and adds a customer. Returns the names of all
 * customers, or the code of the refusal.
 */
async function workIn(
  folder: string,
  { adds = '', chooses = '', movesTo = '', dataDir = '', savesTo = '', restores = '' } = {},
): Promise<string> {
  const server = await startServer({ QORVELIUM_HOME: folder, QORVELIUM_DATA_DIR: dataDir })
  // As the sign-in page does. It completes `config.json`.
  await call(server, 'setup/status')
  const signIn = () => call<{ token: string }>(server, 'license/desktop-login', user)
  let { code, data } = await signIn()
  if (code === 'OLD_BOOKS' && chooses) {
    await call(server, 'setup/books', { ...user, choice: chooses })
    ;({ code, data } = await signIn())
  }
  if (movesTo) await call(server, 'storage/migrate', { newPath: movesTo }, data.token)
  if (savesTo) await call(server, 'storage/backup/create', { destinationPath: savesTo }, data.token)
  if (restores) {
    await call(server, 'storage/backup/restore', { filePath: restores }, data.token)
    ;({ code, data } = await signIn())
  }
  if (adds) await call(server, 'tenant/customers', { name: adds }, data.token)
  const list = code
    ? undefined
    : await call<{ name: string }[]>(server, 'tenant/customers', undefined, data.token)
  await server.stop()
  const names = list?.data.map(({ name }) => name).toSorted()
  return names?.join(' ') ?? String(code)
}

beforeEach(async () => {
  round++
  ;[original, copy] = [join(home, `program ${round}`), join(home, `copy ${round}`)]
  closeDatabase()
  mkdirSync(original)
  cpSync(dataDir, join(original, 'data'), { recursive: true })
  assert.equal(await workIn(original, { adds: 'a' }), 'a')
})

it('a copy works with its own books, and the original then asks before anyone works in its old ones', async () => {
  cpSync(original, copy, { recursive: true })
  assert.equal(await workIn(copy), 'a')
  assert.equal(await workIn(original), 'a', 'Nobody has worked in the copy yet.')
  assert.equal(await workIn(copy, { adds: 'b' }), 'a b')
  assert.equal(await workIn(original), 'OLD_BOOKS')
  assert.equal(await workIn(original, { chooses: 'latest' }), 'a b')
  assert.equal(await workIn(original, { adds: 'c' }), 'a b c')
  assert.equal(await workIn(original), 'a b c')
  assert.equal(await workIn(copy), 'a b c')
})

it('a copy asks if users have gone on in the original, and both then follow the choice', async () => {
  cpSync(original, copy, { recursive: true })
  await workIn(original, { adds: 'b' })
  assert.equal(await workIn(copy), 'OLD_BOOKS')
  assert.equal(await workIn(copy, { chooses: 'open', adds: 'c' }), 'a c')
  assert.equal(await workIn(copy), 'a c')
  renameSync(copy, `${copy} on an unplugged drive`)
  assert.equal(await workIn(original), 'OLD_BOOKS')
  renameSync(`${copy} on an unplugged drive`, copy)
  assert.equal(await workIn(original, { chooses: 'open', adds: 'd' }), 'a b d')
  assert.equal(await workIn(copy, { chooses: 'latest' }), 'a b d')
})

it('a copy that is used beside the running original does not make its books old', async () => {
  cpSync(original, copy, { recursive: true })
  const running = await startServer({ QORVELIUM_HOME: original })
  assert.equal(await workIn(copy, { adds: 'test' }), 'a test')
  await running.stop()
  assert.equal(await workIn(original), 'a')
})

it("a copy that has worked with the original's books in an earlier version stays with them", async () => {
  cpSync(original, copy, { recursive: true })
  const config = join(copy, 'data', 'config.json')
  const { home: _, ...earlier } = JSON.parse(readFileSync(config, 'utf8'))
  writeFileSync(config, JSON.stringify(earlier))
  const file = new Connection(join(copy, 'data', 'qorvelium.db'), [])
  file.run(
    `INSERT INTO latest_books (company_id, path, work_period_id, steps)
     SELECT company_id, ?, id, 1 FROM audit_logs WHERE company_id IS NOT NULL LIMIT 1`,
    join(original, 'data', 'qorvelium.db'),
  )
  file.close()
  await workIn(copy, { adds: 'b' })
  assert.equal(await workIn(original), 'a b')
})

it('a program asks if its copy has moved the books to another folder', async () => {
  const folder = (name: string) => join(home, `books ${round} ${name}`)
  cpSync(original, copy, { recursive: true })
  await workIn(copy, { movesTo: folder('first'), adds: 'b' })
  assert.equal(await workIn(original), 'OLD_BOOKS')
  assert.equal(await workIn(original, { chooses: 'latest' }), 'a b')

  await workIn(copy, { movesTo: folder('second'), adds: 'c' })
  assert.equal(await workIn(original), 'OLD_BOOKS')
  assert.equal(await workIn(original, { chooses: 'open', adds: 'd' }), 'a b d')
  assert.equal(await workIn(original), 'a b d')
})

it('a renamed folder keeps its books', async () => {
  renameSync(original, copy)
  assert.equal(await workIn(copy, { adds: 'b' }), 'a b')
  cpSync(copy, original, { recursive: true })
  assert.equal(await workIn(original), 'a b')
})

it('a renamed program still knows that users have gone on in another folder', async () => {
  const dataDir = join(home, `large disk ${round}`)
  cpSync(join(original, 'data'), dataDir, { recursive: true })
  await workIn(original, { dataDir, adds: 'b' })
  renameSync(original, copy)
  assert.equal(await workIn(copy), 'OLD_BOOKS')
  assert.equal(await workIn(copy, { chooses: 'latest' }), 'a b')
})

it('a program finds its data folder if both were moved together, as on a USB stick with another drive letter', async () => {
  const [before, after] = [join(home, `stick E ${round}`), join(home, `stick F ${round}`)]
  mkdirSync(before)
  renameSync(original, join(before, 'program'))
  assert.equal(await workIn(join(before, 'program'), { movesTo: join(before, 'books'), adds: 'b' }), 'a b')
  renameSync(before, after)
  assert.equal(await workIn(join(after, 'program'), { adds: 'c' }), 'a b c')
  assert.equal(await workIn(join(after, 'program')), 'a b c')
})

it('an earlier program folder does not take restored books for an old copy', async () => {
  await workIn(original, { movesTo: join(home, `books ${round}`) })
  const saved = join(home, `saved ${round}.qvlt`)
  await workIn(original, { savesTo: saved, adds: 'b' })
  cpSync(original, copy, { recursive: true })
  for (const name of ['c', 'd'])
    assert.equal(await workIn(copy, { restores: saved, adds: name }), `a ${name}`)
  assert.equal(await workIn(original), 'a d')
})
