import assert from 'node:assert/strict'
import { spawnSync } from 'node:child_process'
import { chmodSync, mkdirSync, mkdtempSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { after, describe, it } from 'node:test'
import { notOnWindows } from '../../tests/platform.ts'
import { Connection } from './connection.ts'
import { MOVED_NOTICE, NEW_FOLDER_LABEL } from './dataLocation.ts'

const root = mkdtempSync(join(tmpdir(), 'qorvelium-connections-'))
after(() => rmSync(root, { recursive: true, force: true }))
let count = 0

/** Runs a script with the database module in a new process. */
function inNewProcess(script: string, env: Record<string, string>): { stdout: string; stderr: string } {
  const source = `const { db, centralDb, onBothFiles } = await import(${JSON.stringify(import.meta.resolve('./connections.ts'))})\n`
  const { stdout, stderr } = spawnSync(process.execPath, ['--input-type=module', '-e', source + script], {
    env: { ...process.env, QORVELIUM_DATA_DIR: '', ...env },
    encoding: 'utf8',
  })
  return { stdout: stdout.trim(), stderr }
}

function place(): { home: string; chosen: string } {
  const home = join(root, String(++count))
  mkdirSync(join(home, 'data'), { recursive: true })
  return { home, chosen: join(home, 'chosen') }
}

function makeDatabase(file: string): void {
  mkdirSync(dirname(file), { recursive: true })
  new Connection(file, ['user_version = 1']).close()
}

function configure(home: string, dataPath: string): void {
  const config = { isConfigured: true, dataPath }
  writeFileSync(join(home, 'data', 'config.json'), JSON.stringify(config))
}

it('databases and their folders, also old ones, are only readable by their owner', notOnWindows, () => {
  const { home, chosen } = place()
  const file = join(chosen, 'database', 'qorvelium.db')
  makeDatabase(file)
  chmodSync(chosen, 0o755)
  chmodSync(dirname(file), 0o755)
  chmodSync(file, 0o644)
  inNewProcess('db.get("SELECT 1"); centralDb.get("SELECT 1")', {
    QORVELIUM_HOME: home,
    QORVELIUM_DATA_DIR: chosen,
  })
  const platformFile = join(home, 'data', 'qorvelium.db')
  const modes = [file, dirname(file), platformFile, dirname(platformFile), chosen].map(
    (path) => statSync(path).mode & 0o777,
  )
  // A folder chosen by the user may contain other files, so its permissions are kept.
  assert.deepEqual(modes, [0o600, 0o700, 0o600, 0o700, 0o755])
})

it('says in one line what to do if the program may not write in its folder', notOnWindows, () => {
  // Not even root can create a folder here.
  const { stderr } = inNewProcess('', { QORVELIUM_HOME: '/sys/qorvelium' })
  assert.match(stderr, /^You may not write .+ QORVELIUM_HOME.+\n$/)
})

describe('the active database', () => {
  const find = (env: Record<string, string>) => inNewProcess('console.log(db.getActivePath())', env)

  it('is the one in the folder named by the environment', () => {
    const { home, chosen } = place()
    const env = { QORVELIUM_HOME: home, QORVELIUM_DATA_DIR: chosen }
    assert.equal(find(env).stdout, join(chosen, 'database', 'qorvelium.db'))
    makeDatabase(join(chosen, 'qorvelium.db'))
    mkdirSync(join(chosen, 'database'))
    assert.equal(find(env).stdout, join(chosen, 'qorvelium.db'))
  })

  it('is the one in the configured folder, or else the platform database', () => {
    const { home, chosen } = place()
    assert.equal(find({ QORVELIUM_HOME: home }).stdout, join(home, 'data', 'qorvelium.db'))
    configure(home, chosen)
    makeDatabase(join(chosen, 'qorvelium.db'))
    assert.equal(find({ QORVELIUM_HOME: home }).stdout, join(chosen, 'qorvelium.db'))
    makeDatabase(join(chosen, 'database', 'qorvelium.db'))
    assert.equal(find({ QORVELIUM_HOME: home }).stdout, join(chosen, 'database', 'qorvelium.db'))
  })

  it('must be in its folder once a company works here, and no other one is opened instead', () => {
    const { home, chosen } = place()
    const platformFile = join(home, 'data', 'qorvelium.db')
    makeDatabase(platformFile)
    const assertMissing = (QORVELIUM_DATA_DIR = '') => {
      const { stdout, stderr } = find({ QORVELIUM_HOME: home, QORVELIUM_DATA_DIR })
      assert.equal(stdout, '')
      assert.match(stderr, /There is no database at ".*chosen.*"\. Connect that drive/)
    }
    configure(home, chosen)
    for (const named of ['', chosen]) assertMissing(named)
    // A crash can leave an empty file, which SQLite would accept as a new database.
    mkdirSync(chosen)
    writeFileSync(join(chosen, 'qorvelium.db'), '')
    assertMissing()

    rmSync(join(home, 'data', 'config.json'))
    assert.equal(find({ QORVELIUM_HOME: home }).stdout, platformFile)
    const file = new Connection(platformFile, [])
    file.exec("CREATE TABLE companies (id TEXT); INSERT INTO companies VALUES ('comp_nile')")
    file.close()
    assertMissing(chosen)
  })

  it('cannot be a read-only file', notOnWindows, () => {
    const { home, chosen } = place()
    const file = join(chosen, 'qorvelium.db')
    makeDatabase(file)
    chmodSync(file, 0o444)
    configure(home, chosen)
    chmodSync(root, 0o755)
    // Root can write everywhere, so the script drops its rights. It first loads the modules, which it might
    // not be allowed to read afterwards.
    const script =
      "centralDb.get('SELECT 1'); if (process.getuid() === 0) process.setuid(65534); db.get('SELECT 1')"
    const { stderr } = inNewProcess(script, { QORVELIUM_HOME: home })
    assert.match(stderr, /SQLITE_READONLY/)
  })

  it('is not the old copy that a move has left behind', () => {
    const { home, chosen } = place()
    const old = join(home, 'old')
    makeDatabase(join(old, 'database', 'qorvelium.db'))
    writeFileSync(join(old, MOVED_NOTICE), NEW_FOLDER_LABEL + chosen)
    const env = { QORVELIUM_HOME: home, QORVELIUM_DATA_DIR: old }

    configure(home, old)
    for (const { stdout, stderr } of [find(env), find({ QORVELIUM_HOME: home })]) {
      assert.equal(stdout, '')
      assert.match(stderr, /There is no database at ".*chosen/)
    }
    makeDatabase(join(chosen, 'database', 'qorvelium.db'))
    for (const { stdout } of [find(env), find({ QORVELIUM_HOME: home })])
      assert.equal(stdout, join(chosen, 'database', 'qorvelium.db'))
  })

  it('moves with the program if it lies inside its folder', () => {
    const { home, chosen } = place()
    const [original, own] = [join(home, 'data'), join(chosen, 'data')]
    const elsewhere = join(home, 'data of another program')
    for (const folder of [original, own, elsewhere]) makeDatabase(join(folder, 'qorvelium.db'))
    const findWith = (config: object) => {
      writeFileSync(join(own, 'config.json'), JSON.stringify({ isConfigured: true, ...config }))
      return find({ QORVELIUM_HOME: chosen }).stdout
    }
    assert.equal(findWith({ home, dataPath: original }), join(own, 'qorvelium.db'))
    assert.equal(findWith({ dataPath: original }), join(own, 'qorvelium.db'), 'without home')
    for (const config of [{ dataPath: elsewhere }, { home: own, dataPath: elsewhere }])
      assert.equal(findWith(config), join(elsewhere, 'qorvelium.db'))
  })
})

describe('company and platform handles', () => {
  const script = `
    const tryIt = (work) => { try { work() } catch {} }
    onBothFiles((file) => file.exec('CREATE TABLE IF NOT EXISTS notes (text TEXT)'))
    tryIt(() => db.transaction(() => {
      db.run("INSERT INTO notes VALUES ('company')")
      centralDb.transaction(() => centralDb.run("INSERT INTO notes VALUES ('platform')"))
      throw new Error('stop')
    }))
    const texts = (file) => file.all('SELECT text FROM notes').map((row) => row.text)
    console.log(JSON.stringify({ company: texts(db), platform: texts(centralDb) }))`

  it('share one transaction if both use the same file, also through different paths', () => {
    const { home, chosen } = place()
    symlinkSync(join(home, 'data'), chosen, 'junction')
    for (const QORVELIUM_DATA_DIR of ['', chosen]) {
      const { stdout } = inNewProcess(script, { QORVELIUM_HOME: home, QORVELIUM_DATA_DIR })
      assert.deepEqual(JSON.parse(stdout), { company: [], platform: [] })
    }
  })

  it('have separate transactions if they use two files', () => {
    const { home, chosen } = place()
    const { stdout } = inNewProcess(script, { QORVELIUM_HOME: home, QORVELIUM_DATA_DIR: chosen })
    assert.deepEqual(JSON.parse(stdout), { company: [], platform: ['platform'] })
  })

  it('let the company database be written if the platform database cannot be opened', () => {
    const { home, chosen } = place()
    mkdirSync(join(home, 'data', 'qorvelium.db'))
    const { stdout, stderr } = inNewProcess(
      `onBothFiles((file) => file.exec('CREATE TABLE notes (text TEXT)'))
       console.log(db.all('SELECT * FROM notes').length)`,
      { QORVELIUM_HOME: home, QORVELIUM_DATA_DIR: chosen },
    )
    assert.equal(stdout, '0')
    assert.match(stderr, /Platform file not updated/)
  })

  it('use the new file after a switch, and reopen it after closing', () => {
    const { home, chosen } = place()
    const { stdout } = inNewProcess(
      `db.exec('CREATE TABLE notes (text TEXT)')
       db.switchPath(${JSON.stringify(join(chosen, 'new.db'))})
       const inNew = db.all('SELECT name FROM sqlite_schema').length
       db.switchPath(db.DEFAULT_DB_PATH)
       db.close()
       console.log(inNew, db.all('SELECT name FROM sqlite_schema').length)`,
      { QORVELIUM_HOME: home },
    )
    assert.equal(stdout, '0 1')
  })
})
