import assert from 'node:assert/strict'
import { test } from 'node:test'
import { startServer } from '../../tests/harness.ts'
import { compareVersions } from './updates.ts'

test("shows the vendor's contact details without sign-in, and never offers an update", async () => {
  const server = await startServer()
  const ask = <T>(path: string, headers: Record<string, string> = {}, method = 'GET') =>
    fetch(`${server.url}/api/${path}`, { method, headers }).then(
      async (response) =>
        ({ status: response.status, ...(await response.json()) }) as {
          status: number
          message: string
          data: T
        },
    )
  const stale = { Authorization: 'Bearer ended' }
  assert.equal((await ask('health', stale)).status, 200)
  assert.equal((await ask('public/faq', {}, 'PUT')).status, 404)
  const faq = await ask<{ category: string }[]>('public/faq')
  assert.deepEqual(
    faq.data.map(({ category }) => category),
    [
      'محطات العمل والشبكة',
      'الخصوصية والتخزين المحلي',
      'الأمان وعزل البيانات',
      'الصلاحيات والتحكم',
      'النسخ الاحتياطي',
    ],
  )
  const contact = await ask<{ status: string }>('public/contact', stale)
  assert.equal(contact.data.status, 'OFFICIAL_SUPPORT_ACTIVE')

  const versions = [
    ['updates/check', {}, '1.0.0'],
    ['updates/check?version=', { 'x-app-version': '0.9' }, '0.9'],
    ['updates/check?version=2.1', { 'x-app-version': '0.9' }, '2.1'],
  ] as const
  for (const [path, headers, version] of versions) {
    const { data } = await ask<{ currentVersion: string; latestVersion: string; hasUpdate: boolean }>(
      path,
      headers,
    )
    assert.deepEqual([data.currentVersion, data.latestVersion, data.hasUpdate], [version, version, false])
  }
  const applied = await server.api<{ success: boolean }>(
    'POST',
    'updates/apply',
    { currentVersion: '1.2' },
    null,
  )
  assert.deepEqual(
    [applied.status, applied.success, applied.data.success, applied.message],
    [200, true, false, 'التحديث التلقائي عبر الإنترنت غير مفعل في هذا الإصدار.'],
  )
})

test('compares versions part by part, as numbers', () => {
  const cases = [
    ['1.0', '1.0.0', 0],
    ['1.10', '1.9', 1],
    ['1.9.9', '2', -1],
    ['1.0-beta', '1.0', 0],
  ] as const
  for (const [a, b, order] of cases) assert.equal(compareVersions(a, b), order, `${a} ${b}`)
})
