import assert from 'node:assert/strict'
import { it } from 'node:test'
import { CLERK, startServer } from '../../tests/harness.ts'
import { insertAccount } from '../ledger/chart/accounts.ts'

const { id } = insertAccount('comp_nile', { code: '9', name_ar: 'حساب', type: 'ASSET', category: null })
const server = await startServer()
const get = (path: string, userId?: string) =>
  server.api<Record<string, unknown>>('GET', `tenant/reports/${path}`, undefined, userId)

it('serves every report under its path, and only to users with the right', async () => {
  const { data } = await get('income-statement')
  for (const other of ['pnl', 'profit-loss?fiscalYearId=']) assert.deepEqual((await get(other)).data, data)
  for (const path of [
    'balance-sheet',
    'sales',
    'trial-balance-statement',
    'account-mappings',
    'trial-balance',
    'ar-aging',
    'ap-aging',
    'cash-flow',
    'warehouse-movement',
  ])
    assert.equal((await get(path)).status, 200, path)
  assert.deepEqual(
    [(await get('sales-customers', CLERK)).status, (await get('pnl', CLERK)).status],
    [200, 403],
  )
  assert.equal((await get('Trial-Balance')).message, 'نوع التقرير غير مدعوم.')
  assert.equal((await get('project-profitability')).message, 'معرف المشروع مطلوب.')
  assert.equal((await get('pnl?dateFrom=2026-13-01')).status, 400)
})

it('changes the line of an account, and returns 404 for an unknown one', async () => {
  const put = (account: string) =>
    server.api('PUT', `tenant/reports/account-mappings/${account}`, { section: 'INVENTORY' })
  assert.partialDeepStrictEqual(await put(id), { status: 200, data: { section: 'INVENTORY' } })
  assert.equal((await put('nobody')).status, 404)
})
