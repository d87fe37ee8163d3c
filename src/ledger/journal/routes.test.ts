import assert from 'node:assert/strict'
import { describe, it } from 'node:test'
import { CLERK, COMPANY, startServer } from '../../../tests/harness.ts'
import { settings } from '../../company/settings.ts'
import { insertRow } from '../../db/rows.ts'
import { insertAccount } from '../chart/accounts.ts'
import type { EntryWithLines } from './queries.ts'

const cash = insertAccount(COMPANY, { code: '901', name_ar: 'الصندوق', type: 'ASSET', category: null }).id
const sales = insertAccount(COMPANY, { code: '902', name_ar: 'المبيعات', type: 'REVENUE', category: null }).id
const lines = [
  { account_id: cash, debit: '100.5', credit: '' },
  { account_id: sales, debit: null, credit: 100.5 },
]
const grant = (permission_id: string) =>
  insertRow('user_permissions', { id: permission_id, company_id: COMPANY, user_id: CLERK, permission_id })

const { api } = await startServer()
const create = (more = {}, userId?: string) =>
  api<EntryWithLines>('POST', 'tenant/journal-entries', { lines, ...more }, userId)

describe('the journal API', () => {
  it('does not let users post who may only create drafts', async () => {
    grant('accounting.journal.create')
    for (const flag of [
      { auto_post: 1 },
      { postImmediately: true },
      { post_immediately: 'x' },
      { status: 'posted' },
    ])
      assert.equal((await create(flag, CLERK)).status, 403)
    const { status, data, message } = await create({ auto_post: false }, CLERK)
    assert.deepEqual([status, data.status, data.entry_number], [201, 'DRAFT', 'JE-00001'])
    assert.equal(message, 'تم حفظ قيد اليومية بنجاح.')
  })

  it('ignores the requested type for opening entries', async () => {
    const { data } = await api<EntryWithLines>('POST', 'tenant/opening-entries', {
      lines,
      reference_type: 'MANUAL',
    })
    assert.equal(data.reference_type, 'OPENING')
    const list = await api<EntryWithLines[]>('GET', 'tenant/opening-entries?reference_type=MANUAL')
    assert.deepEqual(
      list.data.map(({ id }) => id),
      [data.id],
    )
  })

  it('accepts only manual entry types', async () => {
    for (const type of [{ reference_type: 'sales' }, { referenceType: 'PAYROLL_RUN' }]) {
      const { status, message } = await create({ ...type, reference_id: 'inv' })
      assert.deepEqual([status, /مستنده هو الذي ينشئه/.test(message)], [400, true])
    }
    for (const [sent, written] of [
      ['adjustment', 'ADJUSTMENT'],
      ['GENERAL', 'MANUAL'],
      ['manual_journal', 'MANUAL'],
    ])
      assert.equal((await create({ reference_type: sent })).data.reference_type, written)
  })

  it('allows closing entries, which can be posted and reversed', async () => {
    const closing = await create({ reference_type: 'closing', date: '2026-12-31' })
    assert.deepEqual([closing.status, closing.data.reference_type], [201, 'CLOSING'])
    const path = `tenant/journal-entries/${closing.data.id}`
    assert.equal((await api<EntryWithLines>('POST', `${path}/post`)).data.status, 'POSTED')
    assert.equal((await api('POST', `${path}/reverse`, { reason: 'خطأ' })).status, 200)
  })

  it('never deletes a posted entry, and returns 404 for a missing one', async () => {
    const { data } = await create({ status: 'POSTED' })
    const path = `tenant/journal-entries/${data.id}`
    const refused = await api('DELETE', path)
    assert.deepEqual([refused.status, /POSTED/.test(refused.message)], [400, true])
    assert.equal((await api('POST', `${path}/cancel`, { reason: 'خطأ' })).message.includes('REV-'), true)
    for (const method of ['GET', 'DELETE'])
      assert.equal((await api(method, 'tenant/journal-entries/none')).status, 404)
    assert.equal((await api('PUT', 'tenant/journal-entries/none', { lines })).status, 400)
  })

  it('ignores flags in a request that claim an approval', async () => {
    const { data } = await create()
    settings.write(COMPANY, 'tx_protection_enabled', 'true', 'security')
    const adminApproval = { bypassTxPassword: true, bypassProtection: true }
    const { status } = await api('PUT', `tenant/journal-entries/${data.id}`, { lines, adminApproval })
    assert.equal(status, 400)
  })
})
