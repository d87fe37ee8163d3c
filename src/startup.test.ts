import assert from 'node:assert/strict'
import { test } from 'node:test'
import { onStartup, runStartupSteps } from './startup.ts'

test('runs all steps in order, even if a part of one fails', (t) => {
  const ran: string[] = []
  const warn = t.mock.method(console, 'warn', () => {})
  onStartup('backup', () => void ran.push('backup'))
  onStartup('chart', () => {
    ran.push('party accounts')
    throw new Error('no chart')
  })
  onStartup('chart', () => void ran.push('warehouse accounts'))
  runStartupSteps()
  assert.deepEqual(ran, ['party accounts', 'warehouse accounts', 'backup'])
  assert.deepEqual(warn.mock.calls[0]?.arguments, ['[Server] Subaccount sync warning:', 'no chart'])
})

test('a full disk ends the start if a step has to complete data, but not if the server repeats the step', (t) => {
  t.mock.method(console, 'warn', () => {})
  const fill = () => {
    throw Object.assign(new Error('database or disk is full'), { code: 'SQLITE_FULL' })
  }
  onStartup('notifications', fill)
  runStartupSteps()
  onStartup('production', fill)
  assert.throws(runStartupSteps, /disk is full/)
})
