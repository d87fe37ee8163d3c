import assert from 'node:assert/strict'
import { describe, it } from 'node:test'
import { COMPANY, ctxOf, OTHER_ADMIN, OTHER_COMPANY } from '../../tests/harness.ts'
import { db } from '../db/connections.ts'
import { type AccountType, getAccountByCode, insertAccount } from '../ledger/chart/accounts.ts'
import { createAccount, updateAccount } from '../ledger/chart/maintenance.ts'
import { seedDefaultAccounts } from '../ledger/chart/template.ts'
import { classifyAccount } from './classification.ts'
import { getAccountMappings, updateAccountMapping } from './mappings.ts'

const ctx = ctxOf()
seedDefaultAccounts(COMPANY)

it('classifies accounts by code, category and name, in this order', () => {
  const cases: [
    type: string,
    code: string,
    name_ar: string,
    section: string,
    order: number,
    contra: 0 | 1,
  ][] = [
    ['REVENUE', '411001', 'أي اسم', 'SALES_RETURNS', 20, 1],
    ['revenue', ' 411000 ', 'مرتجع مبيعات الفرع', 'SALES_RETURNS', 20, 1],
    ['REVENUE', '42', 'إيراد', 'NON_OPERATING_INCOME', 90, 0],
    ['REVENUE', '411005', 'مردودات المبيعات', 'SALES_RETURNS', 20, 1],
    ['REVENUE', '411006', 'مردودات ومسموحات المبيعات', 'SALES_RETURNS', 20, 1],
    ['REVENUE', '411007', 'الخصم المسموح به', 'SALES_DISCOUNTS', 30, 1],
    ['EXPENSE', '329005', 'ضريبة الدخل', 'TAX_EXPENSE', 110, 0],
    ['EXPENSE', '329006', 'مصروف ضرائب الأرباح', 'TAX_EXPENSE', 110, 0],
    ['EXPENSE', '352000', 'فروق سنوات سابقة', 'TAX_EXPENSE', 110, 0],
    ['EXPENSE', '311008', 'مردود المشتريات', 'COGS', 42, 1],
    ['EXPENSE', '311009', 'خصم مكتسب', 'COGS', 42, 1],
    ['EXPENSE', '325', 'خصم مكتسب', 'OPERATING_EXPENSES_ADMIN', 60, 0],
    ['EXPENSE', '329', 'عمولة مبيعات', 'OPERATING_EXPENSES_SELLING', 70, 0],
    ['EXPENSE', '320', 'إهلاك السيارات', 'OPERATING_EXPENSES_ADMIN', 62, 0],
    ['EXPENSE', '320', 'مجمع إهلاك السيارات', 'OPERATING_EXPENSES_ADMIN', 60, 0],
    ['EXPENSE', '323000', 'مرافق ومياه وكهرباء وإنترنت', 'OPERATING_EXPENSES_ADMIN', 60, 0],
    ['ASSET', '112000', 'مجمع إهلاك المباني', 'ACCUMULATED_DEPRECIATION', 220, 1],
    ['ASSET', '119000', 'مجمع الإهلاك', 'ACCUMULATED_DEPRECIATION', 220, 1],
    ['ASSET', '122000001', 'بنك الدلتا', 'TRADE_RECEIVABLES', 120, 0],
    ['ASSET', '123001', 'مخزن خزينة الفرع', 'INVENTORY', 130, 0],
    ['ASSET', '124', 'خشب زان', 'INVENTORY', 130, 0],
    ['ASSET', '125', 'بنك الدلتا', 'CASH_AND_EQUIVALENTS', 110, 0],
    ['ASSET', '126', 'إيجار الفرع', 'PREPAID_EXPENSES', 140, 0],
    ['ASSET', '127', 'شيكات تحت التحصيل - بنك الدلتا', 'OTHER_CURRENT_ASSETS', 150, 0],
    ['LIABILITY', '221000', 'مخصص', 'ACCUMULATED_DEPRECIATION', 220, 1],
    ['LIABILITY', '222', 'قرض', 'NON_CURRENT_LIABILITIES', 350, 0],
    ['LIABILITY', '234', 'موردون ضريبة', 'TRADE_PAYABLES', 310, 0],
    ['EQUITY', '212', 'خسائر مرحلة', 'RETAINED_EARNINGS', 420, 1],
    ['EQUITY', '212', 'أرباح مرحلة', 'RETAINED_EARNINGS', 420, 0],
    ['', '9', 'نقدية', 'UNCLASSIFIED', 999, 0],
  ]
  for (const [type, code, name_ar, ...expected] of cases) {
    const { section, display_order, is_contra } = classifyAccount({ type, code, name_ar, category: null })
    assert.deepEqual([section, display_order, is_contra], expected, `${code} ${name_ar}`)
  }
  const older = { type: 'EXPENSE', code: '5100', name_ar: 'تكلفة', category: 'cost_of_sales' }
  assert.equal(classifyAccount(older).section, 'COGS')
})

describe('the mappings of a company', () => {
  const add = (code: string, type: AccountType = 'ASSET') =>
    insertAccount(COMPANY, { code, name_ar: 'حساب', type, category: null }).id
  const listed = async (id: string) =>
    (await getAccountMappings(COMPANY)).find(({ account_id }) => account_id === id)

  it('are ordered like the trial balance, followed by other accounts by code', async () => {
    const ten = add('9910')
    const nine = add('999')
    const first = add('1210')
    db.run('UPDATE accounts SET is_active = 0 WHERE id IN (?, ?)', ten, nine)
    const ids = (await getAccountMappings(COMPANY)).map(({ account_id }) => account_id)
    assert.deepEqual(ids.slice(-2), [nine, ten])
    assert.ok(ids.indexOf(first) < ids.length - 2)
  })

  it('change only the given values', () => {
    const id = add('1211')
    const change = (changes: Record<string, unknown>) => updateAccountMapping(ctx, id, changes)
    const before = change({})
    assert.partialDeepStrictEqual(before, { section: 'CASH_AND_EQUIVALENTS', display_order: 110 })
    assert.partialDeepStrictEqual(change({ section: '', line_item: '', display_order: 'x' }), {
      ...before,
      updated_at: change({})?.updated_at,
    })
    assert.partialDeepStrictEqual(change({ is_contra: 'yes', display_order: '7', line_item: 'بند' }), {
      is_contra: 1,
      display_order: 7,
      line_item: 'بند',
    })
    assert.equal(change({ line_item: 'بند آخر' })?.is_contra, 1)
    assert.partialDeepStrictEqual(change({ is_contra: null, display_order: null }), {
      is_contra: 0,
      display_order: 0,
    })
  })

  it('accept only known values, and a statement only with one of its sections', async () => {
    const id = add('1212')
    for (const wrong of [
      { statement: 'INCOME' },
      { section: 'CASH' },
      { normal_balance: 'debit' },
      { section: {} },
    ])
      assert.throws(() => updateAccountMapping(ctx, id, wrong), /قيمة غير معروفة/)
    assert.throws(() => updateAccountMapping(ctx, id, { statement: 'INCOME_STATEMENT' }), /ليس من أقسام/)
    assert.equal((await listed(id))?.statement, 'BALANCE_SHEET')
    updateAccountMapping(ctx, id, { section: 'COGS' })
    assert.deepEqual(
      [(await listed(id))?.statement, (await listed(id))?.needs_review],
      ['INCOME_STATEMENT', false],
    )
  })

  it('follow an account and its descendants when its type or parent changes', async () => {
    const group = (code: string) => getAccountByCode(COMPANY, code)?.id ?? ''
    const under = (code: string, parent: string, type: AccountType = 'ASSET', category?: string) =>
      createAccount(ctx, { code, name_ar: 'وديعة', type, parent_id: group(parent), category }).id
    const insurance = under('328900', '328', 'EXPENSE')
    const deposits = group('116000')
    const deposit = under('116900', '116000')
    const box = under('121900', '121', 'ASSET', 'CASH')
    const sectionsOf = () =>
      Promise.all([insurance, deposits, deposit, box].map(async (id) => (await listed(id))?.section))
    assert.deepEqual(await sectionsOf(), [
      'OPERATING_EXPENSES_ADMIN',
      'FIXED_ASSETS',
      'FIXED_ASSETS',
      'CASH_AND_EQUIVALENTS',
    ])

    updateAccount(ctx, insurance, { type: 'ASSET', parent_id: group('126') })
    updateAccount(ctx, deposits, { parent_id: group('121'), is_posting: false })
    updateAccount(ctx, box, { parent_id: group('12') })
    assert.deepEqual(await sectionsOf(), [
      'PREPAID_EXPENSES',
      'CASH_AND_EQUIVALENTS',
      'CASH_AND_EQUIVALENTS',
      'CASH_AND_EQUIVALENTS',
    ])
  })

  it("do not depend on the company's own codes", async () => {
    const sectionOf = async (code: string, parent_id?: string) =>
      (await listed(createAccount(ctx, { code, name_ar: 'عهدة', type: 'ASSET', parent_id }).id))?.section
    const [current, money] = ['12', '121'].map((code) => getAccountByCode(COMPANY, code)?.id)
    assert.equal(await sectionOf('1215', current), 'OTHER_CURRENT_ASSETS')
    updateAccount(ctx, money ?? '', { code: '1800' })
    assert.equal(await sectionOf('1801', money), 'CASH_AND_EQUIVALENTS')
    updateAccount(ctx, money ?? '', { code: '121' })
  })

  it("follow the names and categories of a company's own accounts", async () => {
    const cases = [
      ['111', 'ASSET', 'مجمع إهلاك السيارات', 'ACCUMULATED_DEPRECIATION'],
      ['22', 'LIABILITY', 'مخصص إهلاك المعدات', 'ACCUMULATED_DEPRECIATION'],
      ['329', 'EXPENSE', 'غرامات', 'NON_OPERATING_EXPENSE', 'NON_OPERATING_EXPENSE'],
    ] as const
    for (const [group, type, name_ar, section, category] of cases) {
      const parent_id = getAccountByCode(COMPANY, group)?.id
      const { id } = createAccount(ctx, { code: `${group}77`, name_ar, type, category, parent_id })
      assert.equal((await listed(id))?.section, section, name_ar)
    }
  })

  it('stay as they are if a company renames the accounts of the standard chart before its first statement', async () => {
    seedDefaultAccounts(OTHER_COMPANY)
    const lines = async () =>
      (await getAccountMappings(OTHER_COMPANY)).map((line) => [
        line.account_code,
        line.section,
        line.line_item,
        line.is_contra,
      ])
    const before = await lines()
    db.run('DELETE FROM account_financial_mappings')
    db.run(
      "UPDATE accounts SET name_ar = 'خصم مسموح به، بنك، مجمع إهلاك' WHERE company_id = ?",
      OTHER_COMPANY,
    )
    assert.deepEqual(await lines(), before)
  })

  it('keep a line chosen by a user, and ask for a review when the account moves', async () => {
    const under = (parent_id: string | undefined, code: string) =>
      insertAccount(COMPANY, { code, name_ar: 'تأمين', type: 'ASSET', category: null, parent_id }).id
    const id = under(getAccountByCode(COMPANY, '124')?.id, '1249')
    const below = under(id, '124900')
    const choose = () => updateAccountMapping(ctx, id, { section: 'OTHER_CURRENT_ASSETS' })
    choose()
    updateAccount(ctx, id, { parent_id: getAccountByCode(COMPANY, '121')?.id, is_posting: false })
    assert.partialDeepStrictEqual(await listed(id), { section: 'OTHER_CURRENT_ASSETS', needs_review: true })
    assert.equal((await listed(below))?.section, 'CASH_AND_EQUIVALENTS')
    choose()
    assert.equal((await listed(id))?.needs_review, false)
  })

  it('cannot be changed by another company', async () => {
    const id = add('1213')
    assert.equal(updateAccountMapping(ctxOf(OTHER_ADMIN), id, { section: 'COGS' }), undefined)
    assert.equal((await listed(id))?.section, 'CASH_AND_EQUIVALENTS')
  })
})
