import assert from 'node:assert/strict'
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, describe, it } from 'node:test'
import { ADMIN, COMPANY, ctxOf, OTHER_COMPANY, PLATFORM_ADMIN, startServer } from '../../../tests/harness.ts'
import { sha256 } from '../../access/passwords.ts'
import { logSuperAdminAudit } from '../../audit/backOffice.ts'
import { platformInquiriesDb } from '../../db/central.ts'
import { centralDb } from '../../db/connections.ts'
import { appPaths } from '../../db/paths.ts'
import { insertRow } from '../../db/rows.ts'
import { insertIfMissing } from '../../db/schema.ts'
import { resetCentralAuditLogs } from './archive.ts'
import { getAuditLogDetails, getGlobalAuditLogs } from './log.ts'

const DELEGATE = 'user_delegate'
const KEY = { admin_id: DELEGATE, permission_key: 'audit:view_logs' }

insertRow('users', { id: DELEGATE, name: 'ندى', is_super_admin: 1, company_access_scope: 'SELECTED' })
insertRow('admin_permissions', KEY)
insertRow('admin_company_assignments', { admin_id: DELEGATE, company_id: COMPANY })
// The entries of a user with several roles must not appear more than once.
for (const { id } of centralDb.all('SELECT id FROM roles LIMIT 3'))
  insertIfMissing(centralDb, 'user_roles', { id: `link_${id}`, user_id: ADMIN, role_id: String(id) })

const ENTRIES = [
  { action: 'SUPER_ADMIN_LOGIN', userId: PLATFORM_ADMIN, at: '2025-01-30T08:00:00.000Z' },
  { action: 'COMPANY_SUSPENDED', companyId: COMPANY, userId: ADMIN, at: '2025-01-31T11:59:00.000Z' },
  { action: 'LOGIN_BLOCKED', module: 'AUTH', userName: 'System', at: '2025-01-31T23:30:00.000Z' },
  { action: 'COMPANY_ACTIVATED', companyId: OTHER_COMPANY, at: '2025-02-01T00:00:00.000Z' },
  { action: 'REMOTE_WIPE', companyId: OTHER_COMPANY, status: 'FAILED', at: '2025-02-02T00:00:00.000Z' },
]
const ids: Record<string, string> = {}

beforeEach(() => {
  centralDb.run('DELETE FROM superadmin_audit_logs')
  platformInquiriesDb.run('DELETE FROM central_audit_logs')
  for (const { at, ...entry } of ENTRIES) {
    const id = logSuperAdminAudit({ entityType: 'Company', entityId: entry.companyId, ...entry }) ?? ''
    ids[entry.action] = id
    centralDb.run('UPDATE superadmin_audit_logs SET created_at = ? WHERE id = ?', at, id)
  }
})

const list = (query: Record<string, string> = {}, userId = PLATFORM_ADMIN) =>
  getGlobalAuditLogs(ctxOf(userId, {}, {}, query))

/** The actions that a query finds, latest first. */
const found = (query: Record<string, string>, userId?: string) =>
  list(query, userId).logs.map(({ action }) => action)

const [login, suspended, blocked, activated, wipe] = ENTRIES.map(({ action }) => action) as [
  string,
  string,
  string,
  string,
  string,
]

describe('the log of the back office', () => {
  it('is filtered by action, time, company and outcome', () => {
    const cases: [query: Record<string, string>, actions: string[]][] = [
      [{}, [wipe, activated, blocked, suspended, login]],
      [{ sortOrder: 'asc', limit: '2', page: '2' }, [blocked, activated]],
      [{ sortBy: 'action', sortOrder: 'ASC', limit: '2' }, [activated, suspended]],
      [{ sortBy: 'ip_address; DROP TABLE users', limit: '1' }, [wipe]],
      [{ module: 'AUTH' }, [blocked]],
      [{ companyId: COMPANY }, [suspended]],
      [{ companyId: 'unassigned' }, [blocked, login]],
      [{ endDate: '2025-01-31 23:59:59' }, [blocked, suspended, login]],
      [{ endDate: '2025-01-31T12:00:00.000Z' }, [suspended, login]],
      [{ startDate: '2025-01-31 00:00:00', endDate: '2025-01-31' }, [blocked, suspended]],
      [{ outcome: 'FAILED' }, [wipe, blocked]],
      [{ outcome: 'SUCCESS' }, [activated, suspended, login]],
      [{ outcome: 'failed', limit: '1' }, [wipe]],
      [{ search: 'الدلتا' }, [wipe, activated]],
      [{ search: 'login' }, [blocked, login]],
      [{ search: "' OR 1=1 --" }, []],
    ]
    for (const [query, actions] of cases) assert.deepEqual(found(query), actions, JSON.stringify(query))
  })

  it('limits the page size, and counts the whole log regardless of the filter', () => {
    const pages: [query: Record<string, string>, page: number, limit: number, totalPages: number][] = [
      [{}, 1, 25, 1],
      [{ limit: '0', page: '-3' }, 1, 25, 1],
      [{ limit: '-5', page: 'x' }, 1, 1, 5],
      [{ limit: '500', page: '1e300' }, 1e9, 200, 1],
    ]
    for (const [query, ...wanted] of pages) {
      const { page, limit, totalPages, total } = list(query).pagination
      assert.deepEqual([total, page, limit, totalPages], [5, ...wanted])
    }
    const { stats, availableModules, pagination } = list({ action: 'NOTHING' }, DELEGATE)
    assert.deepEqual(stats, { totalLogs: 5, superAdminLogs: 4, authLogs: 1, failedLogs: 2 })
    assert.deepEqual({ ...availableModules[0] }, { module: 'SUPER_ADMIN', count: 4 })
    assert.deepEqual([pagination.total, pagination.totalPages], [0, 0])
  })

  it('shows role and outcome of each entry', () => {
    const words = list().logs.map(({ user_role, outcome, outcome_label }) => [
      user_role,
      outcome,
      outcome_label,
    ])
    const failed = ['FAILED', 'فشل / مرفوض']
    const done = ['SUCCESS', 'ناجح']
    assert.deepEqual(words[0], ['مستخدم نظام', ...failed])
    assert.deepEqual(words[2], ['النظام الآلي الداخلي', ...failed])
    assert.deepEqual(words[4], ['المسؤول العام للمنصة', ...done])
  })

  it('shows an administrator the entries of his companies and of the platform', () => {
    assert.deepEqual(found({}, DELEGATE), [blocked, suspended, login])
    assert.deepEqual(found({ companyId: OTHER_COMPANY }, DELEGATE), [])
    centralDb.run('DELETE FROM admin_company_assignments')
    assert.deepEqual(found({}, DELEGATE), [blocked, login])
    insertRow('admin_company_assignments', { admin_id: DELEGATE, company_id: COMPANY })
  })

  it('hides the entries of deleted companies from administrators who had no access to them', () => {
    const company_id = 'comp_gone'
    insertRow('companies', { id: company_id, name: 'شركة راحلة' })
    const note = (action: string, entityType: string, entityId: string, companyId?: string) =>
      String(logSuperAdminAudit({ action, entityType, entityId, companyId }))
    const acts = [note('USER_DISABLED', 'User', 'usr_gone', company_id)]
    centralDb.run('DELETE FROM companies WHERE id = ?', company_id)
    acts.push(note('COMPANY_DELETED_PERMANENTLY', 'Company', company_id))
    assert.deepEqual(found({}, DELEGATE), [blocked, suspended, login])
    for (const id of acts) {
      assert.throws(() => getAuditLogDetails(ctxOf(DELEGATE, {}, { id })), { status: 403 })
      assert.ok(getAuditLogDetails(ctxOf(PLATFORM_ADMIN, {}, { id })))
    }
  })

  it('shows the details of an entry only to readers with access to its company', () => {
    const details = (action: string, userId = DELEGATE) =>
      getAuditLogDetails(ctxOf(userId, {}, { id: ids[action] ?? action }))
    const act = details(suspended)
    assert.deepEqual([act.target_entity_name, act.company_name], Array(2).fill('شركة النيل للتجارة والتوزيع'))
    assert.equal(act.user_email, centralDb.get('SELECT email FROM users WHERE id = ?', ADMIN)?.email)
    assert.equal(details(login).target_entity_name, null)
    assert.throws(() => details(wipe), { status: 403 })
    assert.equal(details(wipe, PLATFORM_ADMIN).outcome, 'FAILED')
    assert.throws(() => details('reset'), { status: 404, message: 'سجل التدقيق غير موجود.' })
  })
})

describe('emptying the log', () => {
  const reset = (confirmationText?: unknown) =>
    resetCentralAuditLogs(ctxOf(PLATFORM_ADMIN, { confirmationText }))

  it('requires the exact confirmation text', () => {
    for (const words of [undefined, '', 'reset_central_audit_log', {}])
      assert.throws(() => reset(words), { status: 400, message: /"RESET_CENTRAL_AUDIT_LOG" بالضبط/ })
    assert.equal(list().stats.totalLogs, 5)
  })

  it('archives all entries in a file and leaves the log empty', () => {
    const { backupPath, backupSha256, archivedCount, message } = reset(' RESET_CENTRAL_AUDIT_LOG ')
    const text = readFileSync(join(appPaths().home, backupPath), 'utf8')
    const { metadata, primaryLogs, centralLogs } = JSON.parse(text)
    assert.match(backupPath, /^data\/backups\/audit_logs\/superadmin_audit_backup_[\dTZ-]+\.json$/)
    assert.equal(backupSha256, sha256(text))
    assert.equal(archivedCount, 5)
    assert.match(message, /^تمت أرشفة 5 عملية/)
    assert.deepEqual(
      primaryLogs.map(({ action }: { action: string }) => action),
      [login, suspended, blocked, activated, wipe],
    )
    assert.equal(centralLogs.length, 5)
    assert.equal(metadata.archivedById, PLATFORM_ADMIN)
    assert.deepEqual(list().stats.totalLogs, 0)
    assert.equal(platformInquiriesDb.get('SELECT 1 FROM central_audit_logs'), undefined)
    assert.equal(reset('RESET_CENTRAL_AUDIT_LOG').archivedCount, 0)
  })

  it('keeps all entries if the file cannot be written', (t) => {
    const { home } = appPaths()
    process.env.QORVELIUM_HOME = join(home, 'data', 'qorvelium.db')
    t.after(() => {
      process.env.QORVELIUM_HOME = home
    })
    assert.throws(() => reset('RESET_CENTRAL_AUDIT_LOG'), { message: /^فشل إنشاء النسخة الاحتياطية/ })
    assert.equal(list().stats.totalLogs, 5)
    assert.ok(existsSync(join(home, 'data', 'qorvelium.db')))
  })
})

it('requires a permission to read the log, and the primary administrator to empty it', async () => {
  const { api } = await startServer()
  const statuses = async () => [
    (await api('GET', 'superadmin/audit-logs', undefined, DELEGATE)).status,
    (await api('GET', `superadmin/audit-logs/${ids[login]}`, undefined, DELEGATE)).status,
    (await api('POST', 'superadmin/audit-logs/reset', {}, DELEGATE)).status,
  ]
  assert.deepEqual(await statuses(), [200, 200, 403])
  centralDb.run('DELETE FROM admin_permissions')
  assert.deepEqual(await statuses(), [403, 403, 403])
  const body = { confirmationText: 'RESET_CENTRAL_AUDIT_LOG' }
  assert.equal((await api('POST', 'superadmin/audit-logs/reset', body, PLATFORM_ADMIN)).status, 200)
})
