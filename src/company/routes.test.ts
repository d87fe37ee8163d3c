import assert from 'node:assert/strict'
import { it } from 'node:test'
import { ADMIN, CLERK, COMPANY, OTHER_COMPANY, startServer } from '../../tests/harness.ts'
import { db } from '../db/connections.ts'
import { insertRow } from '../db/rows.ts'

const { api } = await startServer()

it('users can hide menu items for themselves', async () => {
  const path = 'tenant/user/menu-preferences'
  const hidden = async (userId = ADMIN) =>
    (await api<{ hiddenItems: string[] }>('GET', path, undefined, userId)).data.hiddenItems
  for (const [sent, kept] of [
    [{ hiddenItems: [' hr ', ' ', 'sales', 'sales'] }, ['hr', 'sales', 'sales']],
    [
      ['reports', 7],
      ['reports', '7'],
    ],
    [{ other: ['hr'] }, []],
  ]) {
    await api('PUT', path, sent)
    assert.deepEqual(await hidden(), kept)
  }
  await api('PUT', path, ['hr'], CLERK)
  assert.deepEqual([await hidden(), await hidden(CLERK)], [[], ['hr']])
  db.run(`UPDATE user_menu_preferences SET hidden_items = '{"a": 1}' WHERE user_id = ?`, CLERK)
  assert.deepEqual(await hidden(CLERK), [])
  assert.deepEqual((await api('DELETE', path, undefined, CLERK)).data, { hiddenItems: [] })
  assert.equal(db.get('SELECT 1 FROM user_menu_preferences WHERE user_id = ?', CLERK), undefined)
})

it("shows recorded values only to users who may view the company's settings", async () => {
  db.run('DELETE FROM audit_logs')
  for (let i = 0; i < 220; i++) {
    const company_id = i < 210 ? COMPANY : OTHER_COMPANY
    const created_at = `2026-03-01T10:00:00.${String(i).padStart(3, '0')}Z`
    const row = { company_id, created_at, action: 'UPDATE_EMPLOYEE', user_id: CLERK, ip_address: '10.0.0.7' }
    insertRow('audit_logs', { id: `log_${i}`, new_values: '{"basic_salary":9000}', ...row })
  }
  const read = (limit: string, userId?: string) =>
    api<Record<string, unknown>[]>('GET', `tenant/audit-logs?limit=${limit}`, undefined, userId)
  for (const [limit, count] of [
    ['500', 200],
    ['7', 7],
    ['', 50],
    ['-3', 50],
    ['x', 50],
  ] as const) {
    const { data } = await read(limit)
    assert.deepEqual([data.length, data[0]?.id, data[0]?.ip_address], [count, 'log_209', '10.0.0.7'])
  }
  for (const limit of ['100', 'all']) {
    const { data } = await read(limit, CLERK)
    assert.deepEqual([data.length, data[0]?.id], [5, 'log_209'])
    assert.doesNotMatch(JSON.stringify(data), /9000|٩|10\.0\.0\.7|breakdown/)
  }

  const { data: whole } = await read('all')
  assert.deepEqual([whole.length, whole[0]?.id, whole.at(-1)?.id], [210, 'log_209', 'log_0'])
  assert.doesNotMatch(JSON.stringify(whole), /9000/)
  const act = (id: string, userId?: string) =>
    api<Record<string, unknown>>('GET', `tenant/audit-logs/${id}`, undefined, userId)
  assert.equal((await act('log_0')).data.new_values, '{"basic_salary":9000}')
  assert.deepEqual([(await act('log_215')).status, (await act('log_0', CLERK)).status], [404, 403])
})

it('lists the latest actions that concern a user: his own, and those on records that he may see', async () => {
  db.run('DELETE FROM audit_logs')
  for (const [i, [entity_type, user_id]] of [
    ['SalesInvoice', ADMIN],
    ['Employee', ADMIN],
    ['PaymentVoucher', ADMIN],
    ['PaymentVoucher', CLERK],
    ['User', ADMIN],
  ].entries())
    insertRow('audit_logs', { id: `${i}`, company_id: COMPANY, created_at: `${i}`, entity_type, user_id })
  const idsFor = async (userId: string) => {
    const { data } = await api<{ id: string }[]>('GET', 'tenant/audit-logs?limit=5', undefined, userId)
    return data.map(({ id }) => id).join(' ')
  }
  assert.deepEqual([await idsFor(CLERK), await idsFor(ADMIN)], ['3 0', '4 3 2 1 0'])

  for (const id of ['a', 'b', 'c', 'd'])
    insertRow('audit_logs', {
      id,
      company_id: COMPANY,
      created_at: '2',
      entity_type: 'Customer',
      user_id: CLERK,
    })
  assert.equal(await idsFor(CLERK), '3 d c b a')
})
