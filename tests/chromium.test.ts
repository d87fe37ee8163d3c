/*
 * Checks which browser findChromium picks, and that the test script stops when the configured one
 * is missing. The first test gives a child process its own environment. The second changes
 * QORVELIUM_CHROMIUM and PATH of this process and does not restore them, so a test added after it
 * would run with those values.
 */
import assert from 'node:assert/strict'
import { spawnSync } from 'node:child_process'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { appPaths } from '../src/db/paths.ts'
import { findChromium } from './chromium.ts'

test('page tests fail at once, with a message, if the configured browser is missing', () => {
  const { status, stderr } = spawnSync(process.execPath, ['scripts/test.ts', 'any.browser.test.ts'], {
    cwd: join(import.meta.dirname, '..'),
    env: { ...process.env, QORVELIUM_CHROMIUM: '/nowhere/chromium' },
    encoding: 'utf8',
  })
  assert.deepEqual(
    [status, stderr.trim()],
    [1, 'There is no browser at QORVELIUM_CHROMIUM: /nowhere/chromium'],
  )
})

test('uses an installed browser if none is packaged for the platform, or if it is configured', () => {
  const { home } = appPaths()
  const installed = join(home, 'chromium')
  writeFileSync(installed, '')
  delete process.env.QORVELIUM_CHROMIUM
  const bringsOne = `${process.platform} ${process.arch}` === 'linux x64'
  // Unpack the packaged browser now: unpacking needs a program that the changed PATH below would hide.
  if (bringsOne) findChromium()
  process.env.PATH = home
  // On Linux x64 the packaged browser must win over the one in PATH, so this comparison must be
  // false there.
  assert.equal(findChromium().executablePath === installed, !bringsOne)
  process.env.QORVELIUM_CHROMIUM = installed
  assert.equal(findChromium().executablePath, installed)
})
