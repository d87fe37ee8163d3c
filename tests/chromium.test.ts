import assert from 'node:assert/strict'
import { spawnSync } from 'node:child_process'
import { join } from 'node:path'
import { test } from 'node:test'

test('a run without its browser says so and fails, where page tests would wait', () => {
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
