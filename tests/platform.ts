/** What tests skip on Windows, and how they simulate Windows on other systems. */
import assert from 'node:assert/strict'
import { mkdirSync, statSync, writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import type { TestContext } from 'node:test'
import { appPaths } from '../src/db/paths.ts'

const isWindows = process.platform === 'win32'

/** Skips a test that needs signals, file modes or shell scripts. */
export const notOnWindows = { skip: isWindows && 'Windows has no such thing' }

/**
 * A quotation mark for file names. Windows does not allow the plain one, which most formats have to escape.
 */
export const FILE_NAME_QUOTE = isWindows ? '”' : '"'

/** Asserts that only the owner may read a file, on systems with file modes. */
export function assertPrivate(file: string): void {
  if (!isWindows) assert.equal(statSync(file).mode & 0o077, 0, file)
}

/** Node arguments for a child process that behaves as on Windows. */
export const WINDOWS_NODE_ARGS = [
  '--import',
  'data:text/javascript,Object.defineProperty(process,"platform",{value:"win32"})',
]

/**
 * Makes this process behave as on Windows until the test is over. The returned function replaces a Windows
 * command by a shell script.
 */
export function simulateWindows(test: TestContext): (name: string, script: string) => void {
  const folder = join(appPaths().home, 'commands')
  const { PATH } = process.env
  const platform = Object.getOwnPropertyDescriptor(process, 'platform') as PropertyDescriptor
  test.after(() => {
    process.env.PATH = PATH
    Object.defineProperty(process, 'platform', platform)
  })
  mkdirSync(folder, { recursive: true })
  process.env.PATH = folder + delimiter + PATH
  Object.defineProperty(process, 'platform', { ...platform, value: 'win32' })
  return (name, script) => writeFileSync(join(folder, name), `#!/bin/sh\n${script}\n`, { mode: 0o755 })
}
