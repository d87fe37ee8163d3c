import assert from 'node:assert/strict'
import { beforeEach, describe, it } from 'node:test'
import { ADMIN, CLERK, ctxOf, PLATFORM_ADMIN, startServer } from '../../../tests/harness.ts'
import { centralDb } from '../../db/connections.ts'
import { insertRow } from '../../db/rows.ts'
import { updateProfile } from './profile.ts'
import { settingsRoutes } from './routes.ts'
import { getRecentFailedLogins, lastSignInOf } from './signIns.ts'
import { formatUptime } from './systemInfo.ts'
import { describeUserAgent } from './userAgent.ts'
import { readSettings, type SettingGroup, saveSettings, storedSettings } from './values.ts'

const office = (body: Record<string, unknown> = {}) => ctxOf(PLATFORM_ADMIN, body)

const read = (group: SettingGroup) => readSettings(group, storedSettings(PLATFORM_ADMIN))

const lastAuditEntry = () =>
  centralDb.get('SELECT * FROM superadmin_audit_logs ORDER BY created_at DESC, rowid DESC LIMIT 1') ?? {}

describe('settings', () => {
  beforeEach(() => centralDb.run('DELETE FROM superadmin_settings'))

  const put = (setting_key: string, setting_value: string) =>
    insertRow('superadmin_settings', { id: setting_key, user_id: PLATFORM_ADMIN, setting_key, setting_value })

  it('have defaults, and do not sign out inactive users unless this is switched on', () => {
    assert.deepEqual(read('security'), {
      session_timeout_minutes: 1440,
      inactivity_logout_enabled: false,
      inactivity_timeout_minutes: 30,
      max_failed_logins: 5,
      lockout_duration_minutes: 15,
    })
    assert.deepEqual(Object.values(read('dashboard')), ['ar', 'dark_navy', 20, true, true])
    assert.deepEqual(Object.values(read('system')), ['Africa/Cairo', 'YYYY-MM-DD', '24h', true, 30])
  })

  it('are read in the formats of earlier versions as well', () => {
    put('inactivity_logout_enabled', 'true')
    put('notify_inquiries', 'false')
    put('default_page_size', '25 rows')
    put('backup_retention_days', 'rows')
    const { inactivity_logout_enabled } = read('security') as Record<string, unknown>
    assert.equal(inactivity_logout_enabled, true)
    assert.deepEqual(Object.values(read('dashboard')).slice(2), [25, false, true])
    assert.equal(Object.values(read('system')).at(-1), null)
  })

  it('are stored as sent, with the default in place of an invalid value', () => {
    const cases: [SettingGroup, body: object, saved: unknown[]][] = [
      ['security', { session_timeout_minutes: 60.9, inactivity_timeout_minutes: ' 2' }, [60, false, 2]],
      [
        'security',
        {
          session_timeout_minutes: '10080',
          inactivity_logout_enabled: '0',
          inactivity_timeout_minutes: 1440,
        },
        [10_080, true, 1440],
      ],
      ['dashboard', {}, ['ar', 'dark_navy', 20, true, true]],
      [
        'dashboard',
        {
          language: 'en',
          theme: 'pink',
          default_page_size: '50',
          notify_inquiries: 0,
          notify_failed_logins: '0',
        },
        ['en', 'dark_navy', 50, true, false],
      ],
      [
        'system',
        {
          display_timezone: 'Asia/Riyadh',
          date_format: 'MM/DD/YYYY',
          time_format: '12H',
          backup_retention_days: 366,
        },
        ['Asia/Riyadh', 'YYYY-MM-DD', '24h', true, 30],
      ],
      [
        'system',
        { display_timezone: {}, date_format: 'DD-MM-YYYY', time_format: '12h', auto_backup_enabled: false },
        ['Africa/Cairo', 'DD-MM-YYYY', '12h', false, 30],
      ],
    ]
    for (const [group, body, values] of cases) {
      const saved = saveSettings(office({ ...body, id: 'x', userId: ADMIN }), group)
      assert.deepEqual(Object.values(saved), values)
      assert.deepEqual(Object.values(read(group)).slice(0, values.length), values)
      assert.deepEqual(JSON.parse(String(lastAuditEntry().new_values)), saved)
    }
    // The check for idle sessions recognises only '1' as enabled.
    assert.equal(storedSettings(PLATFORM_ADMIN).get('inactivity_logout_enabled'), '1')
    assert.equal(storedSettings(ADMIN).size, 0)
  })

  it('refuse session limits out of range, even for a switched-off option, and write nothing', () => {
    const refused = [
      { session_timeout_minutes: 4, inactivity_timeout_minutes: 30 },
      { session_timeout_minutes: 10_081, inactivity_timeout_minutes: 30 },
      { session_timeout_minutes: 60, inactivity_timeout_minutes: 1 },
      { session_timeout_minutes: 60 },
      {},
    ]
    for (const body of refused)
      assert.throws(() => saveSettings(office(body), 'security'), { status: 400, message: /يجب أن تكون بين/ })
    assert.equal(storedSettings(PLATFORM_ADMIN).size, 0)
  })
})

describe('the profile', () => {
  const MONA = { name: ' منى "السيد" ', username: 'Mona.1', email: 'Mona@Example.com', phone: '' }

  it('stores user name and mail address in the normalized form used for sign-in', () => {
    const profile = updateProfile(office({ ...MONA, userId: ADMIN, id: ADMIN }))
    const wanted = { name: 'منى "السيد"', username: 'mona.1', email: 'mona@example.com', phone: '' }
    assert.deepEqual(profile, { id: PLATFORM_ADMIN, ...wanted })
    const stored = centralDb.get(
      'SELECT name, username, email, phone FROM users WHERE id = ?',
      PLATFORM_ADMIN,
    )
    assert.deepEqual({ ...stored }, wanted)
    assert.deepEqual(JSON.parse(String(lastAuditEntry().new_values)), wanted)
    assert.deepEqual(updateProfile(office({ ...MONA, phone: undefined })), profile)
  })

  it('refuses missing fields, and a name or address of another account', () => {
    const { username = '', email = '' } =
      centralDb.get<Record<string, string>>('SELECT username, email FROM users WHERE id = ?', CLERK) ?? {}
    const refused: [object, status: number, RegExp][] = [
      [{ name: ' م ' }, 400, /الاسم الكامل/],
      [{ username: 'ab' }, 400, /3 أحرف/],
      [{ username: 'مدير المنصة' }, 400, /أحرف إنجليزية/],
      [{ username: 'a b c' }, 400, /أحرف إنجليزية/],
      [{ email: 'mona' }, 400, /البريد الإلكتروني المدخل/],
      [{ phone: 5 }, 400, /نصوصاً/],
      [{ name: ['منى'] }, 400, /نصوصاً/],
      [{ username: username.toUpperCase() }, 409, /اسم المستخدم هذا/],
      [{ email: email.toUpperCase() }, 409, /البريد الإلكتروني هذا/],
    ]
    for (const [change, status, message] of refused)
      assert.throws(() => updateProfile(office({ ...MONA, ...change })), { status, message })
  })
})

it('shows the last sign-in of the account itself, and the failed sign-ins of all accounts', () => {
  const attempt = (id: string, username: string, success: number, minute: number) =>
    insertRow('admin_login_attempts', {
      id,
      ip_address: `10.0.0.${minute}`,
      username,
      success,
      attempt_time: `2026-01-01 10:${String(minute).padStart(2, '0')}:00`,
    })
  const { user } = office()
  assert.equal(lastSignInOf({ ...user, last_login_at: null }), null)
  assert.equal(lastSignInOf({ ...user, last_login_at: '2025-12-31 09:00:00' })?.ip_address, '127.0.0.1')
  attempt('own', 'superadmin', 1, 20)
  attempt('colleague', 'nada', 1, 30)
  assert.equal(lastSignInOf(user)?.ip_address, '10.0.0.20')
  for (let minute = 0; minute < 12; minute++) attempt(`failed_${minute}`, 'whoever', 0, minute)
  const failed = getRecentFailedLogins().map(({ id }) => id)
  assert.deepEqual([failed.length, failed[0], failed.at(-1)], [10, 'failed_11', 'failed_2'])
})

it('describes devices and uptimes in words', () => {
  const webkit = 'AppleWebKit/537.36 (KHTML, like Gecko)'
  const devices: [userAgent: string | null, said: string][] = [
    [
      `(Windows NT 10.0; Win64) ${webkit} Chrome/120.0 Safari/537.36 Edg/120.0`,
      'Microsoft Edge — Windows 10/11',
    ],
    [`(Linux; Android 14) ${webkit} Chrome/120.0 Mobile Safari/537.36`, 'Google Chrome — Linux'],
    [`(iPhone; CPU iPhone OS 17 like Mac OS X) ${webkit} Safari/604.1`, 'Apple Safari — macOS'],
    ['Qorvelium Desktop Application', 'تطبيق QORVELIUM لسطح المكتب (Desktop App)'],
    ['curl', 'متصفح ويب (Web Browser)'],
    ['', 'غير معروف (Unknown Device)'],
    [null, 'غير معروف (Unknown Device)'],
  ]
  for (const [userAgent, said] of devices) assert.equal(describeUserAgent(userAgent), said)
  assert.equal(formatUptime(59), '0 ساعة و 0 دقيقة')
  assert.equal(formatUptime(2 * 86_400 + 3 * 3600 + 4 * 60 + 5), '2 يوم و 3 ساعة و 4 دقيقة')
})

it('refuses all settings routes to a delegated administrator', async () => {
  const { api } = await startServer()
  insertRow('users', { id: 'user_delegate', name: 'ندى', is_super_admin: 1, company_access_scope: 'ALL' })
  for (const { methods, paths } of settingsRoutes) {
    const method = methods[0] ?? ''
    const path = paths[0]?.replace(':id', 'x') ?? ''
    const { status, message, code } = await api(method, `superadmin/${path}`, undefined, 'user_delegate')
    assert.deepEqual([status, code, message.slice(0, 15)], [403, undefined, 'Access Denied: '], path)
  }
})
