import assert from 'node:assert/strict'
import { beforeEach, describe, it } from 'node:test'
import {
  ADMIN,
  CLERK,
  COMPANY,
  ctxOf,
  OTHER_COMPANY,
  PLATFORM_ADMIN,
  startServer,
} from '../../tests/harness.ts'
import { db } from '../db/connections.ts'
import {
  getUserDashboardPreferences,
  saveUserDashboardPreferences,
  type WidgetPreference,
} from './preferences.ts'

const clerk = ctxOf(CLERK)
const save = (...preferences: unknown[]) => saveUserDashboardPreferences(clerk, preferences)
const stored = () =>
  getUserDashboardPreferences(CLERK, COMPANY).map(
    ({ widget_id, is_visible, sort_order }) => `${widget_id} ${is_visible} ${sort_order}`,
  )

beforeEach(() => db.run('DELETE FROM user_dashboard_preferences'))

describe('the layout of a user', () => {
  it('keeps widgets that are not sent, and uses their position if no order is given', () => {
    save(
      { widget_id: 'sales_revenue', is_visible: 1, sort_order: 0 },
      { widget_id: 'later', is_visible: true },
    )
    save({ widget_id: 'sales_receivables' }, { widget_id: 'later', is_visible: 1, sort_order: -5 })
    assert.deepEqual(stored(), ['later 1 -5', 'sales_revenue 1 0', 'sales_receivables 0 0'])
    const [row] = save({ widget_id: 'later', is_visible: 1, sort_order: -5, config_json: { color: 'red' } })
    assert.equal(row?.config_json, '{"color":"red"}')
  })

  it('is not saved at all if it shows a widget without the right', () => {
    const shown = { widget_id: 'sales_revenue', is_visible: 1 }
    const foreign = { widget_id: 'warehouse_pending_docs' }
    assert.throws(() => save(shown, { ...foreign, is_visible: 1 }), /\[سندات المستودعات المعلقة\]\.$/)
    for (const wrong of [
      null,
      {},
      { widget_id: '' },
      { ...shown, sort_order: null },
      { ...shown, sort_order: '1' },
    ])
      assert.throws(() => save(shown, wrong), /غير صالحة/)
    assert.deepEqual(stored(), [])
    save(shown, { ...foreign, is_visible: 0 })
    assert.deepEqual(stored(), ['sales_revenue 1 0', 'warehouse_pending_docs 0 1'])
  })

  it('is separate for each company of the user', () => {
    save({ widget_id: 'sales_revenue', is_visible: 1, sort_order: 1 })
    const elsewhere = ctxOf(CLERK)
    elsewhere.user.company_id = OTHER_COMPANY
    saveUserDashboardPreferences(elsewhere, [{ widget_id: 'sales_revenue', is_visible: 0, sort_order: 2 }])
    assert.deepEqual(stored(), ['sales_revenue 1 1'])
  })
})

it('saves a layout as a list or by name, and resets it', async () => {
  const { api } = await startServer()
  const call = (method: string, body?: unknown, userId = ADMIN) =>
    api<WidgetPreference[]>(method, 'tenant/dashboard/preferences', body, userId)
  const [first, second] = ['sales_revenue', 'later'].map((widget_id) => ({ widget_id, is_visible: 1 }))
  assert.equal((await call('PUT', { preferences: [first] })).data.length, 1)
  assert.equal((await call('PUT', [first, second])).data.length, 2)
  assert.equal((await call('PUT', { preferences: null })).message, 'Preferences must be an array.')
  assert.equal((await call('GET')).data.length, 2)
  assert.deepEqual((await call('DELETE')).data, { success: true })
  assert.deepEqual((await call('GET')).data, [])
  assert.deepEqual((await call('GET', undefined, PLATFORM_ADMIN)).data, [])
})
