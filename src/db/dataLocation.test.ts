import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { basename, join, relative } from 'node:path'
import { afterEach, before, beforeEach, describe, it } from 'node:test'
import { pathToFileURL } from 'node:url'
import { replaceFs } from '../../tests/files.ts'
import { ensureDirectoryStructure, getSuggestedNewDataDir, validateTargetDirectory } from './dataFolder.ts'
import { dataConfigService, MOVED_NOTICE, NEW_FOLDER_LABEL } from './dataLocation.ts'
import { copyDirectorySync } from './files.ts'
import { appPaths } from './paths.ts'

const { home, dataDir, configFile } = appPaths()
const stored = () => JSON.parse(readFileSync(configFile, 'utf8'))

afterEach(() => {
  delete process.env.QORVELIUM_DATA_DIR
  rmSync(configFile, { recursive: true, force: true })
  dataConfigService.config = dataConfigService.loadConfig()
})

describe('config.json', () => {
  it('is read as it is, and if it is missing or broken, the defaults apply until the next save', (test) => {
    const warn = test.mock.method(console, 'warn', () => {})
    assert.equal(dataConfigService.config.isConfigured, false)
    assert.equal(existsSync(configFile), false)

    writeFileSync(configFile, '{"dataPath":"/old","serverUrl":"x"}')
    assert.deepEqual(dataConfigService.loadConfig(), { dataPath: '/old', serverUrl: 'x' })

    for (const broken of ['{"dataPath":"/old","isCon', '[]', 'null']) {
      writeFileSync(configFile, broken)
      assert.equal(dataConfigService.loadConfig().dataPath, dataDir)
    }
    assert.equal(warn.mock.callCount(), 3)
    dataConfigService.saveConfig({ activeCompanyId: 'c' })
    assert.deepEqual([stored().dataPath, stored().activeCompanyId], [dataDir, 'c'])
  })

  it('keeps members that are not saved, stores null, and removes undefined members', () => {
    dataConfigService.saveConfig({ activeCompanyId: 'c', activeCompanyName: 'النيل', configuredAt: 'now' })
    dataConfigService.saveConfig({ activeCompanyId: null, configuredAt: undefined })
    const { activeCompanyId, activeCompanyName, ...others } = stored()
    assert.deepEqual([activeCompanyId, activeCompanyName], [null, 'النيل'])
    assert.equal('configuredAt' in others, false)
    assert.match(others.updatedAt, /^\d{4}-.+Z$/)
  })

  it('causes an error in a strict save if it cannot be written, and only a log message in others', (test) => {
    const error = test.mock.method(console, 'error', () => {})
    mkdirSync(configFile)
    assert.throws(() => dataConfigService.saveConfigStrictly({ dataPath: home }))
    assert.equal(dataConfigService.config.dataPath, dataDir)
    assert.equal(existsSync(`${configFile}.new`), false)
    assert.equal(dataConfigService.saveConfig({ dataPath: home }).dataPath, home)
    assert.equal(dataConfigService.config.dataPath, home)
    assert.equal(error.mock.calls[0]?.arguments[0], '[DataConfig] Failed to write config.json:')
  })
})

describe('for the Windows users of a computer', () => {
  // Servers with `QORVELIUM_HOME` do not have a configuration per user, so this needs a program of its own.
  const program = join(home, 'program')
  const module = JSON.stringify(pathToFileURL(join(program, 'src/db/dataLocation.ts')))
  const folderOf = (name: string) => join(home, 'folders', name)

  /** Starts the program as a user, who may choose another folder. Returns the name of the folder that it works with. */
  function startAs(user: string, { chooses = '', computer = 'PC-1' } = {}): string {
    const code = `import os from 'node:os'
      import { syncBuiltinESMExports } from 'node:module'
      os.hostname = () => '${computer}'
      syncBuiltinESMExports()
      const { dataConfigService: service } = await import(${module})
      const dataPath = ${JSON.stringify(chooses && folderOf(chooses))}
      if (dataPath) service.saveConfigStrictly({ dataPath, isConfigured: true })
      console.log(service.config.dataPath)`
    const env = { ...process.env, QORVELIUM_HOME: '', APPDATA: join(home, user) }
    const args = ['--input-type=module', '-e', code]
    return basename(execFileSync(process.execPath, args, { env, encoding: 'utf8' }).trim())
  }

  before(() => {
    for (const part of ['core', 'src']) copyDirectorySync(join(appPaths().program, part), join(program, part))
    symlinkSync(join(appPaths().program, 'node_modules'), join(program, 'node_modules'), 'junction')
  })
  beforeEach(() => {
    mkdirSync(join(program, 'data'))
    for (const name of ['first', 'second']) {
      mkdirSync(join(folderOf(name), 'database'), { recursive: true })
      writeFileSync(join(folderOf(name), 'database', 'qorvelium.db'), '')
    }
    startAs('mona', { chooses: 'first' })
  })
  afterEach(() => {
    for (const name of ['program/data', 'folders', 'mona', 'ahmed'])
      rmSync(join(home, name), { recursive: true, force: true })
  })

  it('is the same for all, even if the computer gets another name', () => {
    assert.equal(startAs('ahmed'), 'first')
    assert.equal(startAs('ahmed', { computer: 'PC-2' }), 'first')
  })

  it('is the one that any of them has chosen last, and follows moves', () => {
    startAs('ahmed', { chooses: 'second' })
    assert.equal(startAs('mona'), 'second')
  })

  it('is still expected on a drive that is not connected, but not on another computer', () => {
    rmSync(folderOf('first'), { recursive: true })
    assert.equal(startAs('ahmed'), 'first')
    assert.notEqual(startAs('ahmed', { computer: 'PC-2' }), 'first')
  })

  it('is found by a user from a new folder of the program, which has no configuration yet', () => {
    rmSync(join(program, 'data', 'config.json'))
    assert.equal(startAs('mona'), 'first')
  })
})

describe('the data folder', () => {
  it('is the one named by the environment, even if it does not exist yet, unless the data was moved away', () => {
    const named = join(home, 'named')
    process.env.QORVELIUM_DATA_DIR = relative('.', named)
    assert.equal(dataConfigService.getDataPath(), named)
    mkdirSync(named)
    writeFileSync(join(named, MOVED_NOTICE), NEW_FOLDER_LABEL + join(home, 'new'))
    assert.equal(dataConfigService.getDataPath(), join(home, 'new'))
  })

  it("is the configured one, or else the program's own", () => {
    assert.equal(dataConfigService.getDataPath(), dataDir)
    dataConfigService.config = { isConfigured: true, dataPath: home }
    assert.equal(dataConfigService.getDataPath(), home)
  })

  it('suggested for another company is the first without a database', () => {
    assert.equal(getSuggestedNewDataDir(), dataDir)
    for (const taken of [dataDir, `${dataDir} 2`]) {
      mkdirSync(join(taken, 'database'), { recursive: true })
      writeFileSync(join(taken, 'database', 'qorvelium.db'), '')
    }
    assert.equal(getSuggestedNewDataDir(), `${dataDir} 3`)
  })
})

describe('a chosen folder', () => {
  it('is created and accepted if it is writable', () => {
    const folder = join(home, 'بيانات', 'الشركة')
    assert.deepEqual(validateTargetDirectory(`${folder}/.`), { valid: true, normalizedPath: folder })
    assert.equal(existsSync(folder), true)
  })

  it('can be the root of a drive, which Windows refuses to create', (test) => {
    replaceFs(test, {
      mkdirSync() {
        throw Object.assign(new Error('EPERM: operation not permitted'), { code: 'EPERM' })
      },
    })
    assert.deepEqual(validateTargetDirectory(home), { valid: true, normalizedPath: home })
  })

  it('is refused with the reason if the disk is full', (test) => {
    replaceFs(test, {
      writeFileSync() {
        throw Object.assign(new Error('ENOSPC: no space left'), { code: 'ENOSPC' })
      },
    })
    const check = validateTargetDirectory(join(home, 'full'))
    assert.match(check.valid ? '' : check.error, /لا توجد مساحة كافية/)
  })

  writeFileSync(join(home, 'letter'), '')
  const REFUSED: [unknown, RegExp][] = [
    ['', /تحديد مسار مجلد صالح/],
    [{ path: home }, /تحديد مسار مجلد صالح/],
    ['C:\\Program Files\\Data', /داخل مجلد Program Files/],
    ['d:\\PROGRAM FILES (X86)\\y', /داخل مجلد Program Files/],
    [join(home, 'letter', 'inside'), /غير قابل للكتابة.+: E\w+$/],
    [join(appPaths().publicDir, 'books'), /متاح للتنزيل/],
    [join(appPaths().program, 'books'), /داخل مجلد البرنامج نفسه/],
    [join(dataDir, 'books'), /داخل مجلد البرنامج نفسه/],
    ['books', /المسار الكامل/],
    ['../books', /المسار الكامل/],
    ...(process.platform === 'win32' ? [] : [['D:\\Data', /المسار الكامل/] as [string, RegExp]]),
  ]
  for (const [path, message] of REFUSED) {
    it(`is refused: ${JSON.stringify(path)}`, () => {
      const check = validateTargetDirectory(path)
      assert.ok(!check.valid)
      assert.match(check.error, message)
    })
  }

  it('gets its subfolders and a notice, which is not overwritten later', () => {
    const folder = ensureDirectoryStructure(join(home, 'laid out'))
    const readme = join(folder, 'README_DO_NOT_DELETE.txt')
    const lines = readFileSync(readme, 'utf8').split('\r\n')
    assert.deepEqual([lines[0], lines.at(-1)], ['='.repeat(72), lines[2]])
    assert.ok(
      lines.includes(join(folder, 'database', 'backups')),
      'The notice does not name the folder of the backups.',
    )
    assert.equal(existsSync(join(folder, 'attachments')), true)
    writeFileSync(readme, 'ours')
    ensureDirectoryStructure(folder)
    assert.equal(readFileSync(readme, 'utf8'), 'ours')
  })
})
