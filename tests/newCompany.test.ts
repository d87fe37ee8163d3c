import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createCompany } from '../src/backoffice/companies/profile.ts'
import { createUser } from '../src/backoffice/people/userChanges.ts'
import { db } from '../src/db/connections.ts'
import { getAccountByCode } from '../src/ledger/chart/accounts.ts'
import { postsManufacturing } from '../src/manufacturing/settings.ts'
import { registerTenant } from '../src/setup/signUp.ts'
import { createDocument } from '../src/stock/documents/drafts.ts'
import { postDocument } from '../src/stock/documents/posting.ts'
import { createProduct } from '../src/stock/products/creation.ts'
import { createWarehouse } from '../src/stock/warehouses/maintenance.ts'
import { assertBooksAgree } from './books.ts'
import { ctxOf, PASSWORD, PLATFORM_ADMIN } from './harness.ts'

const accountsOf = (companyId: string) =>
  db.get<{ n: number }>('SELECT COUNT(*) AS n FROM accounts WHERE company_id = ?', companyId)?.n ?? 0

/** Signs up a company and returns the id of its administrator. */
function signUp(email: string): string {
  const person = { fullName: 'سارة', email, password: PASSWORD, companyName: 'شركة النور' }
  const { company, user } = registerTenant(person, { ipAddress: '10.0.0.7', userAgent: 'test' })
  assert.ok(accountsOf(company.id) > 100)
  return user.id
}

/** The ways to create a company besides the first run. Each returns the id of a user of the new company. */
const COMPANIES: Record<string, () => string> = {
  'has signed up': () => signUp('sara@example.com'),
  'was made in the back office': () => {
    const office = (body: Record<string, unknown>) => ctxOf(PLATFORM_ADMIN, body)
    const { company } = createCompany(office({ name: 'شركة الأمل', email: 'info@amal.example.com' }))
    assert.ok(accountsOf(company.id) > 100)
    const person = { name: 'منى', email: 'mona@example.com', password: PASSWORD, role_id: 'COMPANY_ADMIN' }
    return createUser(office({ ...person, company_id: company.id })).id
  },
  'is from an earlier version, which gave it no chart': () => {
    const userId = signUp('hoda@example.com')
    db.run('DELETE FROM accounts WHERE company_id = ?', ctxOf(userId).companyId)
    return userId
  },
}

for (const [how, make] of Object.entries(COMPANIES))
  test(`the ledger follows the stock of a company that ${how}, from its first day`, () => {
    const ctx = ctxOf(make())
    const warehouse = createWarehouse(ctx, { name: 'المخزن' })
    const product = { name: 'شاي', cost_price: 5, stock_quantity: 10, warehouse_id: warehouse.id }
    const { id: productId } = createProduct(ctx, product)
    const issue = { docType: 'ISSUE', documentDate: ctx.clientLocalDate, sourceWarehouseId: warehouse.id }
    const { id } = createDocument(ctx, { ...issue, items: [{ productId, quantity: 4 }] })
    postDocument(ctx, id)
    const balances = ['123000', '311006', '211000'].map(
      (code) => getAccountByCode(ctx.companyId, code)?.balance,
    )
    assert.deepEqual(balances, [30, 20, 50])
    assertBooksAgree(how, ctx.companyId)
    assert.ok(postsManufacturing(ctx.companyId))
    assert.ok(db.get('SELECT 1 FROM branches WHERE company_id = ?', ctx.companyId))
  })
