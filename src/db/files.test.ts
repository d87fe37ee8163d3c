import assert from 'node:assert/strict'
import fs, { existsSync, linkSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { describe, it, type TestContext } from 'node:test'
import { replaceFs } from '../../tests/files.ts'
import { notOnWindows, simulateWindows } from '../../tests/platform.ts'
import { validateTargetDirectory } from './dataFolder.ts'
import { isSameFile, normalizeTypedPath, retryWhileLocked, writeFileAtomic } from './files.ts'
import { appPaths } from './paths.ts'

const at = (name: string) => join(appPaths().home, name)

const failing = (code: string) => {
  throw Object.assign(new Error(code), { code })
}

/** Makes `renameSync` fail the first few times, as if a virus scanner had locked the file. */
function lockNewFiles(test: TestContext, code: string, times: number): void {
  const { renameSync } = fs
  let tries = 0
  replaceFs(test, {
    renameSync(from: string, to: string) {
      if (++tries <= times) failing(code)
      renameSync(from, to)
    },
  })
}

describe('a file that another program has locked briefly', () => {
  for (const code of ['EPERM', 'EACCES', 'EBUSY'])
    it(`is replaced after retries on Windows, if the error is ${code}`, (test) => {
      simulateWindows(test)
      lockNewFiles(test, code, 3)
      writeFileAtomic(at('settings.json'), code)
      assert.equal(fs.readFileSync(at('settings.json'), 'utf8'), code)
      assert.equal(existsSync(at('settings.json.new')), false)
    })

  it('is only retried if it is locked on Windows, and not forever', notOnWindows, (test) => {
    const change = test.mock.fn(() => failing('EPERM'))
    assert.throws(() => retryWhileLocked(change), { code: 'EPERM' })
    simulateWindows(test)
    assert.throws(() => retryWhileLocked(() => failing('ENOSPC')), { code: 'ENOSPC' })
    assert.equal(change.mock.callCount(), 1)

    const begun = Date.now()
    test.mock.method(Date, 'now', () => begun + change.mock.callCount() * 4000)
    assert.throws(() => retryWhileLocked(change), { code: 'EPERM' })
    assert.equal(change.mock.callCount(), 4)
  })
})

it('a typed path is normalized as Windows does it', (test) => {
  const typed = {
    'C:\\Nile Trading Co.': 'C:\\Nile Trading Co',
    'D:\\شركة النيل ذ.م.م.\\books . .\\': 'D:\\شركة النيل ذ.م.م\\books\\',
    ' "C:\\Nile Co.\\1 .. 2.qvlt" ': 'C:\\Nile Co\\1 .. 2.qvlt',
    'C:/a./../.hidden/./b': 'C:/a/../.hidden/./b',
    '\u202aD:\\books': 'D:\\books',
  }
  assert.equal(
    normalizeTypedPath('/srv/Nile Co.'),
    process.platform === 'win32' ? '/srv/Nile Co' : '/srv/Nile Co.',
  )
  simulateWindows(test)
  for (const [path, meant] of Object.entries(typed)) assert.equal(normalizeTypedPath(path), meant)
})

describe('isSameFile', () => {
  writeFileSync(at('one'), '')
  writeFileSync(at('other'), '')
  linkSync(at('one'), at('second name'))

  it('recognises hard links to the same file', () => {
    assert.ok(isSameFile(at('one'), at('second name')))
    assert.ok(!isSameFile(at('one'), at('other')))
    assert.ok(!isSameFile(at('nothing'), at('nothing')))
  })

  it('tells files apart by 64-bit ids, and by path on drives without ids', (test) => {
    const numbers = { one: 2n ** 60n, other: 2n ** 60n + 1n }
    const { statSync } = fs
    replaceFs(test, {
      statSync: (file: string, options?: fs.StatSyncOptions) =>
        options?.bigint ? { ino: numbers[file.endsWith('one') ? 'one' : 'other'], dev: 1n } : statSync(file),
    })
    assert.ok(!isSameFile(at('one'), at('other')))
    Object.assign(numbers, { one: 0n, other: 0n })
    assert.ok(!isSameFile(at('one'), at('other')))
    assert.ok(isSameFile(at('one'), join(at('x'), '..', 'one')))
  })
})

it('a folder on another computer is refused for new data, also if it is reached through a drive letter', (test) => {
  const drive = at('Z')
  mkdirSync(drive)
  const { native } = fs.realpathSync
  test.mock.method(fs.realpathSync, 'native', (path: string) =>
    path.startsWith(drive) ? path.replace(drive, '\\\\server\\books') : native(path),
  )
  const check = validateTargetDirectory(join(drive, 'company'))
  assert.match(check.valid ? '' : check.error, /في جهاز آخر عبر الشبكة/)
  assert.equal(existsSync(join(drive, 'company')), false)
  assert.ok(validateTargetDirectory(at('company')).valid)

  // Windows does not know the path of some drives, such as RAM disks.
  test.mock.method(fs.realpathSync, 'native', () => failing('EISDIR'))
  assert.ok(validateTargetDirectory(at('company')).valid)
})
