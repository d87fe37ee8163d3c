import assert from 'node:assert/strict'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { getSystemTimezone, setSystemTimezone } from '../../core/timezones.ts'
import { resolveHostTimezone } from './hostTimezone.ts'

const noShell = process.platform === 'win32' && 'stands in for the command with a shell script'

test('a Windows host that reports UTC is asked for its real zone', { skip: noShell }, (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'qorvelium-'))
  const { platform } = process
  const { PATH } = process.env
  t.after(() => {
    Object.defineProperty(process, 'platform', { value: platform })
    process.env.PATH = PATH
    rmSync(folder, { recursive: true })
  })
  process.env.PATH = `${folder}:${PATH}`

  for (const [system, reported, command, zone] of [
    ['win32', 'UTC', 'echo "Egypt Standard Time"', 'Africa/Cairo'],
    ['win32', 'UTC', 'echo "Martian Standard Time"', 'UTC'],
    ['win32', 'UTC', 'exit 1', 'UTC'],
    ['win32', 'Asia/Riyadh', 'echo "Egypt Standard Time"', 'Asia/Riyadh'],
    ['linux', 'UTC', 'echo "Egypt Standard Time"', 'UTC'],
  ] as const) {
    writeFileSync(join(folder, 'tzutil'), `#!/bin/sh\n${command}\n`, { mode: 0o755 })
    Object.defineProperty(process, 'platform', { value: system })
    setSystemTimezone(reported)
    resolveHostTimezone()
    assert.equal(getSystemTimezone(), zone, `${system}, ${reported}, ${command}`)
  }
})
