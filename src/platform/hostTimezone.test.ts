import assert from 'node:assert/strict'
import { test } from 'node:test'
import { getSystemTimezone, setSystemTimezone } from '../../core/timezones.ts'
import { notOnWindows, simulateWindows } from '../../tests/platform.ts'
import { resolveHostTimezone } from './hostTimezone.ts'

test('asks a Windows host that reports UTC for its real time zone', notOnWindows, (test) => {
  const zoneAfter = (reported: string) => {
    setSystemTimezone(reported)
    resolveHostTimezone()
    return getSystemTimezone()
  }
  const command = simulateWindows(test)
  for (const [reported, script, zone] of [
    ['UTC', 'echo "Egypt Standard Time"', 'Africa/Cairo'],
    ['UTC', 'echo "Martian Standard Time"', 'UTC'],
    ['UTC', 'exit 1', 'UTC'],
    ['Asia/Riyadh', 'echo "Egypt Standard Time"', 'Asia/Riyadh'],
  ] as const) {
    command('tzutil', script)
    assert.equal(zoneAfter(reported), zone, `${reported}, ${script}`)
  }
  command('tzutil', 'echo "Egypt Standard Time"')
  Object.defineProperty(process, 'platform', { value: 'linux' })
  assert.equal(zoneAfter('UTC'), 'UTC', 'Other platforms must not be asked.')
})
