import assert from 'node:assert/strict'
import { beforeEach, describe, it } from 'node:test'
import { ADMIN, CLERK, COMPANY, ctxOf, OTHER_ADMIN, OTHER_COMPANY } from '../../../tests/harness.ts'
import { db } from '../../db/connections.ts'
import { insertRow } from '../../db/rows.ts'
import {
  createNotification,
  getNotificationsForUser,
  markAllNotificationsRead,
  markNotificationRead,
} from './notifications.ts'

const notify = (title: string, more: object = {}) =>
  createNotification({ companyId: COMPANY, type: 'SYSTEM', title, message: title, ...more })
/** The titles that a user sees, with a star after unread ones. */
const titles = (userId: string, limit?: number) =>
  getNotificationsForUser(COMPANY, ctxOf(userId), { limit }).map(
    ({ title, read_at }) => title + (read_at ? '' : '*'),
  )

beforeEach(() => {
  db.run('DELETE FROM notifications')
  db.run('DELETE FROM notification_reads')
})

describe('a notification', () => {
  it('exists once for its condition and keeps its first text', () => {
    const id = notify('قديم', { dedupKey: 'LOW_STOCK_1' })
    markNotificationRead(COMPANY, ADMIN, id)
    assert.equal(notify('جديد', { dedupKey: 'LOW_STOCK_1' }), id)
    assert.notEqual(notify('جديد', { dedupKey: 'LOW_STOCK_1', companyId: OTHER_COMPANY }), id)
    assert.notEqual(notify('بلا شرط'), notify('بلا شرط'))
    assert.deepEqual(titles(ADMIN), ['بلا شرط*', 'بلا شرط*', 'قديم'])
  })

  it('is marked as read for each user separately', () => {
    const shared = notify('للجميع')
    const own = notify('لكريم', { userId: CLERK })
    assert.deepEqual([titles(ADMIN), titles(CLERK)], [['للجميع*'], ['لكريم*', 'للجميع*']])

    for (const id of [shared, own]) assert.equal(markNotificationRead(COMPANY, CLERK, id), true)
    assert.deepEqual([titles(ADMIN), titles(CLERK)], [['للجميع*'], ['لكريم', 'للجميع']])
    assert.equal(markNotificationRead(OTHER_COMPANY, OTHER_ADMIN, shared), false)

    markAllNotificationsRead(COMPANY, ADMIN)
    assert.deepEqual(titles(ADMIN), ['للجميع'])
    notify('لاحق')
    assert.deepEqual(titles(ADMIN), ['لاحق*', 'للجميع'])
  })

  it('converts times to one format if they are stored in another', () => {
    const times = { created_at: '2026-03-01 08:00:00', read_at: 'يوم ما' }
    insertRow('notifications', {
      id: 'ntf_old',
      company_id: COMPANY,
      user_id: ADMIN,
      title: 'قديم',
      ...times,
    })
    const [notification] = getNotificationsForUser(COMPANY, ctxOf())
    assert.equal(notification?.created_at, '2026-03-01T08:00:00.000Z')
    assert.equal(notification?.read_at, 'يوم ما')
  })
})

describe('the list of a user', () => {
  const subjects = ['inventory', 'sales', 'purchasing', 'accounting', 'hr', 'manufacturing']

  it('contains what his roles and permissions allow, even if many other notifications are newer', () => {
    const rights = (...codes: string[]) => ({ roles: codes.map((code) => ({ code })), permissions: [] })
    for (const module of subjects) notify(module, { module })
    notify('PAYABLE', { type: 'PAYABLE' })
    for (let i = 0; i < 200; i++) notify('قيد', { module: 'accounting' })

    for (const [who, seen] of [
      [rights('WAREHOUSE'), 'inventory manufacturing'],
      [rights('SALES'), 'manufacturing sales'],
      [rights('PURCHASING'), 'PAYABLE manufacturing purchasing'],
      [rights('HR'), 'hr manufacturing'],
      [{ roles: [], permissions: ['sales.customer.view', 'hr.employee.view'] }, 'hr manufacturing sales'],
      [rights(), 'manufacturing'],
    ] as const) {
      const found = getNotificationsForUser(COMPANY, { user: { id: CLERK }, ...who }).map(
        ({ title }) => title,
      )
      assert.equal(found.sort().join(' '), seen)
    }
    db.run("DELETE FROM notifications WHERE title = 'قيد'")
    const ofAccountant = getNotificationsForUser(COMPANY, { user: { id: CLERK }, ...rights('ACCOUNTANT') })
    assert.equal(ofAccountant.length, 5)
    const ofManager = getNotificationsForUser(COMPANY, { user: { id: CLERK }, ...rights('GENERAL_MANAGER') })
    assert.equal(ofManager.length, 7)
  })

  it('has the requested length, within limits', () => {
    for (let i = 0; i < 101; i++) notify(`${i}`)
    assert.deepEqual(
      [undefined, 0, -3, 20, 500].map((limit) => titles(ADMIN, limit).length),
      [50, 50, 1, 20, 100],
    )
  })
})
