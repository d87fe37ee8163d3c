import assert from 'node:assert/strict'
import { before, it } from 'node:test'
import { type Answer, CLERK, COMPANY, startServer, type TestServer } from '../../../tests/harness.ts'
import { insertRow } from '../../db/rows.ts'
import type { Account } from './accounts.ts'

let server: TestServer

before(async () => {
  insertRow('products', {
    id: 'p1',
    company_id: COMPANY,
    sku: ' Tea-250 ',
    barcode: '6221000000017',
    name: 'شاي',
  })
  insertRow('employees', { id: 'e1', company_id: COMPANY, code: 'EMP-1', name: 'منى', is_active: 0 })
  server = await startServer()
  assert.equal((await server.api('POST', 'tenant/chart-of-accounts/template')).success, true)
})

const accounts = async (query = '') => (await server.api<Account[]>('GET', `tenant/accounts${query}`)).data

it('looks up records by code only with the right to see them', async () => {
  const asked: [query: string, userId: string | undefined, status: number, answer: string][] = [
    ['type=PRODUCT&query=%20tea-250', CLERK, 200, 'شاي'],
    ['type=barcode&q=6221000000017', CLERK, 200, 'شاي'],
    ['type=barcode&q=p1', CLERK, 200, 'شاي'],
    [
      'type=employee&query=EMP-1',
      CLERK,
      403,
      'عذرًا، لا تمتلك الصلاحية اللازمة لتنفيذ هذه العملية. يرجى مراجعة مسؤول النظام.',
    ],
    ['type=employee&query=emp-1', undefined, 200, 'منى'],
    ['type=account&query=121', undefined, 200, 'النقدية وما في حكمها'],
    ['type=account&query=999', undefined, 404, 'كود الحساب المالي غير مسجل في شجرة الحسابات'],
    ['type=Ship&query=1', undefined, 404, 'نوع البحث (Ship) غير مدعوم.'],
    ['type=product&query=%20', undefined, 404, 'يرجى إدخال كود أو رمز البحث.'],
  ]
  for (const [query, userId, status, expected] of asked) {
    const path = `tenant/lookup?${query}`
    const answer = await server.api<{ name?: string; name_ar?: string }>('GET', path, undefined, userId)
    assert.equal(answer.status, status, query)
    assert.equal(status === 200 ? (answer.data.name ?? answer.data.name_ar) : answer.message, expected)
  }
})

it('lists the chart with balances, or only payment accounts', async () => {
  assert.ok((await accounts()).length > 200)
  const payable = ['?type=payment', '?payment_eligible=true', '/payment-eligible'].map(async (query) =>
    (await accounts(query)).map(({ code }) => code).join(' '),
  )
  const cashAndBanks = '121000 121001 121002 121003 121004 121005 121006'
  assert.deepEqual(await Promise.all(payable), Array(3).fill(cashAndBanks))
})

it('deactivates and activates an account, and refuses to delete one in use', async () => {
  const { id = '' } = (await accounts()).find(({ code }) => code === '121') ?? {}
  const path = `tenant/chart-of-accounts/${id}`
  const states = [{ is_active: 0 }, {}, { isActive: false }, { is_active: '0' }].map((body) => async () => {
    const { data } = await server.api<{ is_active: number }>('PUT', `${path}/status`, body)
    return data.is_active
  })
  for (const [i, state] of states.entries()) assert.equal(await state(), [0, 1, 0, 1][i])

  type Refused = Answer & { error: string; reasons: string[]; canDeactivate: boolean }
  const refused = (await server.api('DELETE', path)) as Refused
  assert.equal(refused.status, 400)
  assert.equal('message' in refused, false)
  assert.deepEqual([refused.success, refused.canDeactivate], [false, true])
  assert.deepEqual(refused.reasons, [refused.error])
  const missing = (await server.api('DELETE', 'tenant/accounts/none')) as Refused
  assert.deepEqual([missing.reasons, missing.canDeactivate], [['الحساب غير موجود.'], false])

  // From this code, the page knows that it has to ask for the password.
  const protection = { enabled: true, newPassword: 'Guard-1', confirmPassword: 'Guard-1' }
  assert.equal((await server.api('POST', 'tenant/transaction-security', protection)).success, true)
  assert.equal((await server.api('DELETE', path)).code, 'APPROVAL_REQUIRED')
})
