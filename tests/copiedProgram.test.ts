/** Moves and copies of the program's folder, with and without the books in it, as users make them while the program is closed. */
import assert from 'node:assert/strict'
import { cpSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, it } from 'node:test'
import { Connection } from '../src/db/connection.ts'
import { closeDatabase } from '../src/db/connections.ts'
import { appPaths } from '../src/db/paths.ts'
import { type Answer, PASSWORD, startServer, type TestServer } from './harness.ts'

const { home, dataDir } = appPaths()
const user = { companyEmail: 'info@nile.example.com', username: 'admin', password: PASSWORD }
let round = 0
let [original, moved] = ['', '']

async function call<T>(server: TestServer, path: string, body?: object, token = ''): Promise<Answer<T>> {
  const response = await fetch(`${server.url}/api/${path}`, {
    method: body ? 'POST' : 'GET',
    headers: { 'Content-Type': 'application/json', Authorization: `Bearer ${token}` },
    body: body && JSON.stringify(body),
  })
  const text = await response.text()
  // If the start has failed, the answer is a page.
  return JSON.parse(text.startsWith('{') ? text : JSON.stringify({ success: false, message: text }))
}

/**
 * Starts the program in a folder, moves its books or restores a backup, and adds a customer. Returns the names of all
 * customers, or the code or the page of the refusal.
 */
async function workIn(
  folder: string,
  { adds = '', movesTo = '', savesTo = '', restores = '' } = {},
): Promise<string> {
  const server = await startServer({ QORVELIUM_HOME: folder, QORVELIUM_DATA_DIR: '' })
  // As the sign-in page does. It completes `config.json`.
  await call(server, 'setup/status')
  const signIn = () => call<{ token: string }>(server, 'license/desktop-login', user)
  let { success, data, code, message } = await signIn()
  if (success && movesTo) await call(server, 'storage/migrate', { newPath: movesTo }, data.token)
  if (success && savesTo)
    await call(server, 'storage/backup/create', { destinationPath: savesTo }, data.token)
  if (success && restores) {
    await call(server, 'storage/backup/restore', { filePath: restores }, data.token)
    ;({ success, data, code, message } = await signIn())
  }
  if (success && adds) await call(server, 'tenant/customers', { name: adds }, data.token)
  const list = success && (await call<{ name: string }[]>(server, 'tenant/customers', undefined, data.token))
  await server.stop()
  return list
    ? list.data
        .map(({ name }) => name)
        .toSorted()
        .join(' ')
    : (code ?? message)
}

beforeEach(async () => {
  round++
  ;[original, moved] = [join(home, `program ${round}`), join(home, `moved ${round}`)]
  closeDatabase()
  mkdirSync(original)
  cpSync(dataDir, join(original, 'data'), { recursive: true })
  assert.equal(await workIn(original, { adds: 'a' }), 'a')
})

it('a new program folder says that it needs the data of the old one, and then works with it', async () => {
  const config = JSON.parse(readFileSync(join(original, 'data', 'config.json'), 'utf8'))
  mkdirSync(join(moved, 'data'), { recursive: true })
  // On Windows, the configuration of the user names the old folder.
  writeFileSync(join(moved, 'data', 'config.json'), JSON.stringify(config))
  for (let start = 1; start <= 2; start++) assert.match(await workIn(moved), /لم يُعثر على بيانات المنشأة/)
  cpSync(join(original, 'data'), join(moved, 'data'), { recursive: true })
  rmSync(original, { recursive: true })
  assert.equal(await workIn(moved, { adds: 'b' }), 'a b')
})

it('a program works with its own data, wherever its folder is moved or copied, also after a restore', async () => {
  const saved = join(home, `saved ${round}.qvlt`)
  await workIn(original, { savesTo: saved, adds: 'b' })
  assert.equal(await workIn(original, { restores: saved, adds: 'c' }), 'a c')
  renameSync(original, moved)
  assert.equal(await workIn(moved, { adds: 'd' }), 'a c d')
  cpSync(moved, original, { recursive: true })
  assert.equal(await workIn(original, { adds: 'e' }), 'a c d e')
  assert.equal(await workIn(moved), 'a c d', 'Both copies have books of their own.')
})

it('a new program folder takes over the books in the data of the old one, which can then be deleted', async () => {
  mkdirSync(moved)
  mkdirSync(join(original, 'src'))
  writeFileSync(join(original, 'src', 'server.ts'), '')
  const server = await startServer({ QORVELIUM_HOME: moved, QORVELIUM_DATA_DIR: '' })
  const storage = { dataPath: join(original, 'data') }
  assert.ok((await call(server, 'setup/resume', { storage, admin: user })).success)
  await server.stop()
  assert.equal(
    await workIn(original, { adds: 'b' }),
    'a b',
    'The notice of the move leads the old program there.',
  )
  rmSync(original, { recursive: true })
  assert.equal(await workIn(moved), 'a b')
})

it('a program that is moved or copied stays with books outside its folder', async () => {
  const books = join(home, `books ${round}`)
  assert.equal(await workIn(original, { movesTo: books, adds: 'b' }), 'a b')
  cpSync(original, moved, { recursive: true })
  assert.equal(await workIn(moved, { adds: 'c' }), 'a b c')
  assert.equal(await workIn(original), 'a b c')

  // Neither the old copy in `data` nor an empty company is opened instead.
  renameSync(books, `${books} on an unplugged drive`)
  assert.match(await workIn(moved), /لم يُعثر على بيانات المنشأة/)
  renameSync(`${books} on an unplugged drive`, books)
  rmSync(join(moved, 'data', 'config.json'))
  assert.equal(await workIn(moved), 'a b c', 'The notice of the move leads to the books.')
})

it('the data of the previous version is opened as it is, also by a copy that has gone on in the old place', async () => {
  const config = join(original, 'data', 'config.json')
  const { home: _, ...earlier } = JSON.parse(readFileSync(config, 'utf8'))
  writeFileSync(config, JSON.stringify({ ...earlier, activeCompanyId: 'replaced by a restore' }))
  cpSync(original, moved, { recursive: true })
  const copy = join(home, `copy ${round}`)
  cpSync(original, copy, { recursive: true })
  assert.equal(await workIn(moved, { adds: 'b' }), 'a b')
  assert.equal(await workIn(original), 'a')

  const file = new Connection(join(copy, 'data', 'qorvelium.db'), [])
  const path = join(original, 'data', 'qorvelium.db')
  file.run(
    "REPLACE INTO latest_books (company_id, path, work_period_id, steps) SELECT id, ?, 'x', 1 FROM companies",
    path,
  )
  file.close()
  for (const adds of ['c', 'd']) await workIn(copy, { adds })
  assert.equal(await workIn(original), 'a c d')
})

it('a program that no longer knows the folder of the books refuses sign-ins to its own copy of the company', async () => {
  const server = await startServer({ QORVELIUM_HOME: original, QORVELIUM_DATA_DIR: '' })
  const books = join(home, `lost ${round}`)
  const form = {
    company: { nameAr: 'شركة الأفق', email: 'info@ofoq.example' },
    storage: { dataPath: books },
    admin: { fullName: 'منى', username: 'mona', password: PASSWORD },
  }
  assert.ok((await call(server, 'setup/first-run', form)).success)
  await server.stop()
  rmSync(join(original, 'data', 'config.json'))
  assert.ok(readdirSync(books).includes('database'))
  const again = await startServer({ QORVELIUM_HOME: original, QORVELIUM_DATA_DIR: '' })
  const mona = { companyEmail: 'info@ofoq.example', username: 'mona', password: PASSWORD }
  const refused = await call(again, 'license/desktop-login', mona)
  assert.equal(refused.code, 'COMPANY_ELSEWHERE')
  assert.match(refused.message, /فتح منشأة موجودة من مجلدها/)
  const proposed = await call<{ folder: string }>(again, 'setup/existing-folder')
  assert.equal(proposed.data.folder, books)
  assert.ok((await call(again, 'setup/resume', { storage: { dataPath: books }, admin: mona })).success)
  assert.ok((await call(again, 'license/desktop-login', mona)).success)
  await again.stop()
})
