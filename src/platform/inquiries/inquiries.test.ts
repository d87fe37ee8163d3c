import assert from 'node:assert/strict'
import { beforeEach, describe, it } from 'node:test'
import { CLERK, COMPANY, PLATFORM_ADMIN, startServer } from '../../../tests/harness.ts'
import { platformInquiriesDb } from '../../db/central.ts'
import { centralDb } from '../../db/connections.ts'
import {
  type CustomerInquiry,
  deleteInquiry,
  getInquiryStats,
  type InquiryList,
  listInquiries,
} from './inbox.ts'
import { createInquiry } from './intake.ts'
import { getRateLimitStatus, resetRateLimit } from './limits.ts'

const MESSAGE = 'هل يعمل البرنامج على جهازين؟'
const VISITOR = { fullName: 'منى سالم', email: 'mona@example.com', message: MESSAGE }

const stored = (id: string) =>
  platformInquiriesDb.get<CustomerInquiry>('SELECT * FROM customer_inquiries WHERE id = ?', id)
const countOf = (table: string) => platformInquiriesDb.all(`SELECT 1 FROM ${table}`).length

beforeEach(() => platformInquiriesDb.exec('DELETE FROM customer_inquiries; DELETE FROM inquiry_rate_limits'))

describe('an inquiry', () => {
  it('is stored in normalized form', () => {
    const cases: [sent: object, column: keyof CustomerInquiry, value: string | null][] = [
      [{ fullName: '', full_name: ' أحمد ' }, 'full_name', 'أحمد'],
      [{ email: '  Mona@Example.COM ' }, 'email', 'mona@example.com'],
      [{ phone: ' (012) 345-6789 ' }, 'phone', '(012) 345-6789'],
      [{ phone: '٠١٢٣٤٥٦٧٨٩٠' }, 'phone', '01234567890'],
      [{ phone: ' ' }, 'phone', null],
      [{}, 'category', 'SALES'],
      [{ category: ' support ' }, 'category', 'SUPPORT'],
      [{ category: 'constructor' }, 'category', 'GENERAL'],
      [{ subject: 'س'.repeat(250) }, 'subject', `${'س'.repeat(197)}...`],
      [{ message: `سطر أول\r\n\tسطر ثان` }, 'subject', 'استفسار مبيعات وتراخيص — سطر أول سطر ثان'],
      [{ message: 'م'.repeat(80) }, 'subject', `استفسار مبيعات وتراخيص — ${'م'.repeat(67)}...`],
      [{ promoCode: 'X'.repeat(60) }, 'promo_code', 'X'.repeat(50)],
      [{ promo_code: 'EID' }, 'promo_code', 'EID'],
      [{ promoCode: null, promo_code: 'EID' }, 'promo_code', null],
    ]
    for (const [i, [sent, column, value]] of cases.entries()) {
      const { id } = createInquiry({ ...VISITOR, email: `visitor${i}@example.com`, ...sent })
      assert.match(id, /^inq_[\da-f]{16}$/)
      assert.equal(stored(id)?.[column], value, JSON.stringify(sent).slice(0, 80))
    }
  })

  it('is refused if a field is invalid, and then does not count towards the limit', () => {
    const cases: [sent: object, code: string][] = [
      [{ fullName: ' من ' }, 'INVALID_NAME'],
      [{ fullName: 'م'.repeat(101) }, 'INVALID_NAME'],
      [{ email: 'mona@example.c' }, 'INVALID_EMAIL'],
      [{ email: `${'m'.repeat(300)}@example.com` }, 'INVALID_EMAIL'],
      [{ phone: '12345' }, 'INVALID_PHONE'],
      [{ phone: '+12345678901234567' }, 'INVALID_PHONE'],
      [{ companyName: 'ش'.repeat(151) }, 'INVALID_COMPANY'],
      [{ message: ' 123456789 ' }, 'INVALID_MESSAGE'],
      [{ message: 'م'.repeat(3001) }, 'INVALID_MESSAGE'],
    ]
    for (const [sent, code] of cases) assert.throws(() => createInquiry({ ...VISITOR, ...sent }), { code })
    assert.deepEqual([countOf('customer_inquiries'), countOf('inquiry_rate_limits')], [0, 0])
  })

  it('is stored once if it is sent twice within half a minute', () => {
    const first = createInquiry(VISITOR)
    assert.deepEqual(createInquiry({ ...VISITOR, email: 'MONA@example.com' }), {
      ...first,
      isDuplicate: true,
    })
    platformInquiriesDb.run("UPDATE customer_inquiries SET created_at = datetime('now', '-31 seconds')")
    assert.notEqual(createInquiry(VISITOR).id, first.id)
    assert.deepEqual([countOf('customer_inquiries'), countOf('inquiry_rate_limits')], [2, 2])
  })

  it('is limited for each address, and discarded without notice if the hidden field is filled in', (test) => {
    const { env } = process
    const before = { ...env }
    test.after(() => {
      process.env = before
    })
    test.mock.method(console, 'warn', () => {})
    Object.assign(env, { NODE_ENV: 'production', INQUIRY_RATE_LIMIT_MAX: '2x' })
    const ip = '203.0.113.7'
    const send = (i: number, from = ip) =>
      createInquiry({ ...VISITOR, message: `${MESSAGE} ${i}` }, { ip: from })
    for (const i of [1, 2]) send(i)
    // The limit applies before the fields are checked.
    assert.throws(() => createInquiry({}, { ip }), {
      status: 429,
      code: 'RATE_LIMIT_EXCEEDED',
      message: /\(2 استفسارات خلال 15 دقيقة\)/,
    })
    for (const website_hp of ['x', true, ['x']])
      assert.equal(createInquiry({ website_hp }, { ip }).id, 'inq_discarded')
    send(3, '203.0.113.8')
    assert.equal(getRateLimitStatus('127.0.0.1')?.limit, 100)

    env.INQUIRY_RATE_LIMIT_MAX = '-5'
    assert.deepEqual(getRateLimitStatus(ip), {
      ip,
      count: 2,
      limit: 10,
      remaining: 8,
      windowMinutes: 15,
      isLimited: false,
    })
    platformInquiriesDb.run("UPDATE inquiry_rate_limits SET submitted_at = datetime('now', '-16 minutes')")
    assert.equal(getRateLimitStatus(ip)?.count, 0)
    assert.equal(resetRateLimit(ip), 2)
  })
})

describe('the inbox', () => {
  const inquire = (fields: object) => createInquiry({ ...VISITOR, ...fields }).id
  const idsOf = ({ items }: InquiryList) => items.map(({ id }) => id)

  it('filters inquiries by text, status and category, newest first', () => {
    const sales = inquire({ message: `${MESSAGE} 1`, companyName: 'السهل' })
    const support = inquire({ message: `${MESSAGE} 2`, category: 'SUPPORT' })
    const cases: [wanted: Record<string, string>, ids: string[]][] = [
      [{}, [support, sales]],
      [{ status: 'ALL', category: 'ALL', search: ' ' }, [support, sales]],
      [{ status: 'closed' }, []],
      [{ category: 'support' }, [support]],
      [{ search: ' السهل ' }, [sales]],
      [{ page: '2', limit: '1' }, [sales]],
      [{ page: '-1', limit: 'x' }, [support, sales]],
    ]
    for (const [wanted, ids] of cases)
      assert.deepEqual(idsOf(listInquiries(wanted)), ids, JSON.stringify(wanted))
    const { pagination, items } = listInquiries({ limit: '1' })
    assert.deepEqual(pagination, { total: 2, page: 1, limit: 1, pages: 2, totalPages: 2 })
    assert.deepEqual([items[0]?.category_label, items[0]?.status_label], ['الدعم الفني والتقني', 'جديد'])
  })

  it('hides the inquiries of a deleted company, and shows later ones of the same person', () => {
    const old = inquire({ message: `${MESSAGE} قديم` })
    platformInquiriesDb.run("UPDATE customer_inquiries SET created_at = '2026-03-01 09:00:00'")
    // The two times have different formats.
    platformInquiriesDb.run(
      `INSERT INTO company_deletion_tombstones (id, company_id, company_name, company_email, deleted_at)
       VALUES ('t', 'c', 'x', 'mona@example.com', '2026-03-01T10:00:00.000Z')`,
    )
    const again = inquire({ message: `${MESSAGE} جديد` })
    assert.deepEqual(idsOf(listInquiries({})), [again])
    assert.equal(getInquiryStats().total, 2)
    assert.equal(deleteInquiry(old, {}).stats.total, 1)

    // An existing company has the same name.
    const name = centralDb.get<{ name: string }>('SELECT name FROM companies WHERE id = ?', COMPANY)?.name
    const living = inquire({ companyName: name, email: 'living@example.com' })
    platformInquiriesDb.run(
      "UPDATE company_deletion_tombstones SET company_name = ?, deleted_at = '2999-01-01'",
      name ?? null,
    )
    assert.deepEqual(idsOf(listInquiries({})), [living])
  })
})

describe('the routes of the inbox', async () => {
  const server = await startServer()
  const office = <T>(method: string, path: string, body?: object, userId = PLATFORM_ADMIN) =>
    server.api<T>(method, `superadmin/inquiries${path}`, body, userId)

  it('handle an inquiry from its arrival to its deletion, and record each step', async () => {
    const sent = await server.api<{ id: string }>('POST', 'public/contact', VISITOR, null)
    assert.equal(sent.status, 201)
    const { id } = sent.data
    const change = async (body: object) => (await office<CustomerInquiry>('PUT', `/${id}/status`, body)).data
    const replied = await change({ status: 'replied', admin_notes: ' اتصلنا به ' })
    assert.deepEqual([replied.status, replied.admin_notes], ['REPLIED', 'اتصلنا به'])
    assert.ok(replied.replied_at)
    const reopened = await change({ status: 'NEW', admin_notes: null })
    assert.deepEqual([reopened.replied_at, reopened.admin_notes], [replied.replied_at, 'اتصلنا به'])
    assert.equal((await change({ adminNotes: '' })).admin_notes, '')
    assert.equal((await office('PUT', `/${id}/status`, { status: 'x' })).code, 'INVALID_STATUS')

    const deletions = [await office('DELETE', `/${id}`), await office('DELETE', `/${id}`)]
    assert.deepEqual(
      deletions.map(({ status }) => status),
      [200, 404],
    )
    assert.equal((await office('GET', `/${id}`)).status, 404)
    assert.equal((await office('GET', '/a.b')).status, 400)
    const acts = centralDb.all<{ action: string }>(
      'SELECT action FROM superadmin_audit_logs WHERE entity_id = ? ORDER BY created_at',
      id,
    )
    const changed = 'UPDATE_INQUIRY_STATUS'
    assert.deepEqual(
      acts.map(({ action }) => action),
      [changed, changed, changed, 'DELETE_INQUIRY'],
    )
  })

  it('require the permission for each action', async () => {
    centralDb.run('UPDATE users SET is_super_admin = 1, company_id = NULL WHERE id = ?', CLERK)
    const { status, message } = await office('GET', '/stats', undefined, CLERK)
    assert.deepEqual([status, message], [403, 'Access Denied: غير مصرح لك باستعراض إحصائيات الاستفسارات.'])
    assert.equal((await office('DELETE', '/a.b', undefined, CLERK)).status, 403)
  })
})
