import assert from 'node:assert/strict'
import { it } from 'node:test'
import { latest } from '../kit/index.ts'
import { reloadSettings } from './fiscalYear.ts'
import { session } from './session.ts'

it('loads the settings even if the screen that caused it is redrawn meanwhile', async () => {
  Object.defineProperty(globalThis, 'localStorage', { value: { getItem: () => null } })
  const data = { current_fiscal_year: { id: 'fy_2027' } }
  globalThis.fetch = async (_, init) => {
    await new Promise((answered) => setTimeout(answered))
    init?.signal?.throwIfAborted()
    return Response.json({ success: true, data })
  }
  const screen = {}
  latest(screen)
  const settings = reloadSettings()
  latest(screen)
  assert.equal(await settings, undefined)
  assert.equal(session.currentActiveFiscalYear?.id, 'fy_2027')
})
