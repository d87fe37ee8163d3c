import assert from 'node:assert/strict'
import { spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import fs, {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { dirname, join } from 'node:path'
import { before, beforeEach, describe, it, mock } from 'node:test'
import { replaceFs } from '../../tests/files.ts'
import { Connection } from './connection.ts'
import { db } from './connections.ts'
import { dataConfigService, MOVED_NOTICE } from './dataLocation.ts'
import { appPaths } from './paths.ts'
import { migrateDataDirectory } from './relocation.ts'

const { home, configFile } = appPaths()
const dbFileOf = (folder: string) => join(folder, 'database', 'qorvelium.db')
const moduleOf = (name: string) => JSON.stringify(import.meta.resolve(`./${name}`))

let count = 0
let target: string
beforeEach(() => {
  target = join(home, `place ${++count}`)
})
before(() => {
  mock.method(console, 'error', () => {})
  db.exec("CREATE TABLE notes (text TEXT); INSERT INTO notes VALUES ('ours')")
  dataConfigService.saveConfigStrictly({ activeCompanyName: 'شركة النيل' })
})

function write(file: string, text = ''): void {
  mkdirSync(dirname(file), { recursive: true })
  writeFileSync(file, text)
}

/**
 * Leaves the database of another company as after a crash, with its only row still in the write-ahead log.
 */
function leaveDatabase(file: string): void {
  mkdirSync(dirname(file), { recursive: true })
  const other = new Connection(file, ['journal_mode = WAL'])
  other.exec("CREATE TABLE theirs (text TEXT); INSERT INTO theirs VALUES ('books')")
  const parts = ['', '-wal'].map((part) => ({ path: file + part, content: readFileSync(file + part) }))
  other.close()
  for (const { path, content } of parts) writeFileSync(path, content)
}

describe('a move of the data that fails', () => {
  /** Windows reports the same error for a folder in place of a file as for a locked file. */
  const HELD = /EISDIR|مفتوح في برنامج آخر/

  /** Causes of failure in the order of the steps, with the message for the user. */
  const OBSTACLES: [name: string, message: RegExp, prepare: (old: string) => unknown][] = [
    ['no folder is given', /تحديد مسار مجلد صالح/, () => setTarget('')],
    ['the folder is the active one', /نفس المجلد النشط/, (old) => setTarget(old.toUpperCase())],
    [
      'the folder lies inside a copied folder',
      /داخل أحد مجلداتها/,
      (old) => setTarget(join(old, 'backups', 'x', 'y')),
    ],
    ['the folder is not allowed', /Program Files/, () => setTarget(join(home, 'Program Files', 'x'))],
    ['the folder is not writable', /غير قابل للكتابة/, () => write(target)],
    ['the subfolders cannot be created', /EEXIST/, () => write(join(target, 'database'))],
    ['a file cannot be copied', HELD, (old) => collide(old)],
    ['the copy differs from the original', /عدم تطابق البصمة/, () => leaveDatabase(dbFileOf(target))],
    ['config.json cannot be written', HELD, () => blockConfig()],
  ]
  const setTarget = (folder: string) => {
    target = folder
  }
  const collide = (old: string) => {
    write(join(old, 'logs', 'day'))
    mkdirSync(join(target, 'logs', 'day'), { recursive: true })
  }
  const blockConfig = () => {
    rmSync(configFile)
    mkdirSync(configFile)
  }

  for (const [name, message, prepare] of OBSTACLES) {
    it(`keeps the old folder active: ${name}`, () => {
      const old = dataConfigService.getDataPath()
      const state = () => ({ file: db.getActivePath(), config: dataConfigService.config })
      const before = state()
      prepare(old)
      assert.throws(() => migrateDataDirectory(target), { name: 'Refusal', message })
      assert.deepEqual(state(), before)
      assert.equal(db.get('SELECT text FROM notes')?.text, 'ours')
      assert.equal(existsSync(join(old, MOVED_NOTICE)), false)
      rmSync(join(old, 'logs'), { recursive: true, force: true })
    })
  }
})

describe('a move of the data', () => {
  it('copies everything to the new folder, which the next start uses', () => {
    rmSync(configFile, { recursive: true })
    const old = dataConfigService.getDataPath()
    write(join(old, 'attachments', 'فواتير', 'a.pdf'), 'scan')
    write(join(old, 'documents', 'old.db-wal'))
    write(join(old, 'backups', 'a.bak'))
    utimesSync(join(old, 'backups', 'a.bak'), 1_700_000_000, 1_700_000_000)
    write(join(target, MOVED_NOTICE), 'from earlier times')
    write(`${dbFileOf(target)}-wal`, 'of a database that is gone')

    const { oldPath, newPath, verifiedChecksum } = migrateDataDirectory(target)
    assert.deepEqual([oldPath, newPath], [old, target])
    assert.match(verifiedChecksum ?? '', /^[0-9a-f]{64}$/)
    assert.equal(db.getActivePath(), dbFileOf(target))
    assert.equal(db.get('SELECT text FROM notes')?.text, 'ours')

    assert.equal(readFileSync(join(target, 'attachments', 'فواتير', 'a.pdf'), 'utf8'), 'scan')
    assert.deepEqual(readdirSync(join(target, 'documents')), [])
    assert.equal(statSync(join(target, 'backups', 'a.bak')).mtimeMs, 1_700_000_000_000)
    assert.match(readdirSync(join(target, 'backups')).join(), /^a\.bak,pre_migration_snapshot_\d+\.bak$/)
    assert.deepEqual(readdirSync(join(target, 'backups')), readdirSync(join(old, 'backups')))
    assert.equal(existsSync(join(target, MOVED_NOTICE)), false)
    assert.ok(readFileSync(join(old, MOVED_NOTICE), 'utf8').includes(`الموقع الجديد النشط: ${target}\r\n`))

    const config = JSON.parse(readFileSync(configFile, 'utf8'))
    assert.deepEqual(
      [config.dataPath, config.isConfigured, config.activeCompanyName, config.lastMigration.fromPath],
      [target, false, 'شركة النيل', old],
    )
    const script = `const { db } = await import(${moduleOf('connections.ts')}); console.log(db.getActivePath())`
    const opened = () =>
      spawnSync(process.execPath, ['--input-type=module', '-e', script], { encoding: 'utf8' }).stdout.trim()
    assert.equal(opened(), dbFileOf(target))
    rmSync(configFile)
    assert.equal(opened(), dbFileOf(target))
    dataConfigService.saveConfigStrictly({})
  })

  it('is on the disk before config.json names the new folder, so that it survives a power cut', (test) => {
    const { openSync, fsyncSync, renameSync } = fs
    const opened = new Map<number, string>()
    const flushed = new Set<string | undefined>()
    let flushedBefore: typeof flushed | undefined
    replaceFs(test, {
      openSync: (path: string, flags: string) => {
        const file = openSync(path, flags)
        opened.set(file, path)
        return file
      },
      fsyncSync: (file: number) => {
        fsyncSync(file)
        flushed.add(opened.get(file))
      },
      renameSync: (from: string, to: string) => {
        if (to === configFile) flushedBefore = new Set(flushed)
        renameSync(from, to)
      },
    })
    write(join(dataConfigService.getDataPath(), 'documents', 'contract.pdf'), 'scan')
    migrateDataDirectory(target)
    for (const file of [dbFileOf(target), join(target, 'documents', 'contract.pdf')])
      assert.ok(flushedBefore?.has(file), file)
  })

  it('backs up the database of another company in the target folder, including the content of its log', () => {
    leaveDatabase(dbFileOf(target))
    for (const part of ['', '-wal']) utimesSync(dbFileOf(target) + part, 1_700_000_000, 1_700_000_000)
    migrateDataDirectory(target)
    assert.equal(db.get('SELECT text FROM notes')?.text, 'ours')
    const backups = join(target, 'backups')
    const kept = readdirSync(backups).find((name) => /^replaced_database_\d+\.bak$/.test(name)) ?? ''
    assert.equal(statSync(join(backups, kept)).mtimeMs, 1_700_000_000_000)
    const copy = new Connection(join(backups, kept), [])
    assert.equal(copy.get('SELECT text FROM theirs')?.text, 'books')
    copy.close()
  })

  it('is refused while another program has the database open, because that would go on writing to the old file', () => {
    const other = new Connection(db.getActivePath(), [])
    other.get('SELECT text FROM notes')
    assert.throws(() => migrateDataDirectory(target), /مفتوحة في برنامج آخر/)
    other.close()
    migrateDataDirectory(target)
    assert.equal(db.getActivePath(), dbFileOf(target))
  })

  it('is refused while another process writes, and afterwards includes its committed rows', async () => {
    const old = db.getActivePath()
    const script = `
      const { Connection } = await import(${moduleOf('connection.ts')})
      const file = new Connection(${JSON.stringify(old)}, ['journal_mode = WAL'])
      file.exec("INSERT INTO notes VALUES ('theirs'); BEGIN IMMEDIATE; INSERT INTO notes VALUES ('half')")
      console.log('writing')
      setInterval(() => file.inTransaction, 1000)`
    const writer = spawn(process.execPath, ['--input-type=module', '-e', script])
    try {
      await once(writer.stdout, 'data')
      db.exec('PRAGMA busy_timeout = 10')
      assert.throws(() => migrateDataDirectory(target), /مفتوحة في برنامج آخر/)
      assert.equal(db.getActivePath(), old)
    } finally {
      writer.kill()
      await once(writer, 'exit')
    }
    migrateDataDirectory(target)
    assert.equal(db.getActivePath(), dbFileOf(target))
    assert.deepEqual(db.all('SELECT text FROM notes'), [{ text: 'ours' }, { text: 'theirs' }])
  })
})
