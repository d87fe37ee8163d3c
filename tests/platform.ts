/** Tests run on Windows too: what they leave out there, and how they try elsewhere what only happens there. */
import assert from 'node:assert/strict'
import { mkdirSync, statSync, writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import type { TestContext } from 'node:test'
import { appPaths } from '../src/db/paths.ts'

const isWindows = process.platform === 'win32'

/** For tests with signals that a program hears, with modes of files, or with shell scripts. */
export const notOnWindows = { skip: isWindows && 'Windows has no such thing' }

/** A sign that has to be escaped in most texts. Windows allows the usual one in no name of a file. */
export const QUOTE = isWindows ? '”' : '"'

/** Where there are modes of files, nobody but the owner may read this one. */
export function assertPrivate(file: string): void {
  if (!isWindows) assert.equal(statSync(file).mode & 0o077, 0, file)
}

/** Node's arguments for a process that takes its system for Windows. */
export const AS_ON_WINDOWS = [
  '--import',
  'data:text/javascript,Object.defineProperty(process,"platform",{value:"win32"})',
]

/**
 * Has this process take its system for Windows until the test is over. What it gives puts a shell script in the place of
 * a command of Windows.
 */
export function pretendWindows(test: TestContext): (name: string, script: string) => void {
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
