import assert from 'node:assert/strict'
import { beforeEach, describe, it } from 'node:test'
import { ADMIN, COMPANY, OTHER_COMPANY } from '../../../tests/company.ts'
import { addYear, clearCalendar } from '../../../tests/fiscal.ts'
import { ctxOf } from '../../../tests/users.ts'
import { hashPassword } from '../../access/passwords.ts'
import { settings } from '../../company/settings.ts'
import { db } from '../../db/connections.ts'
import { insertRow, updateRow } from '../../db/rows.ts'
import type { Row } from '../../db/sql.ts'
import { Refusal } from '../../http/refusal.ts'
import { insertEntry } from '../journal/writer.ts'
import { type Account, getAccount, getAccountByCode, insertAccount } from './accounts.ts'
import { checkAccountDeletionSafety } from './deletion.ts'
import { ensureSupplierAccount } from './linked.ts'
import {
  type AccountData,
  createAccount,
  deleteAccount,
  toggleAccountActive,
  updateAccount,
} from './maintenance.ts'
import { seedDefaultAccounts } from './template.ts'
import { UNIVERSAL_CHART_OF_ACCOUNTS } from './templateChart.ts'

const ctx = ctxOf(ADMIN)

beforeEach(() => {
  db.exec('DELETE FROM journal_entries; DELETE FROM accounts; DELETE FROM deleted_account_codes;')
  seedDefaultAccounts(COMPANY)
})

const idOf = (code: string): string => getAccountByCode(COMPANY, code)?.id ?? ''
const flagsOf = (code: string) => {
  const { is_parent, is_posting } = getAccountByCode(COMPANY, code) as Account
  return `${is_parent}${is_posting}`
}

const CONTRACTS = { code: ' 4150 ', name_ar: ' إيرادات عقود الصيانة ', type: 'REVENUE' }

function refusal(work: () => unknown): string {
  try {
    work()
  } catch (error) {
    assert.ok(error instanceof Refusal, String(error))
    return error.message
  }
  return 'nothing was refused'
}

it('trims a new account, sets defaults, and makes its parent a group', () => {
  const { id, created_at, ...account } = createAccount(ctx, { ...CONTRACTS, parent_id: idOf('411000') })
  assert.deepEqual(account, {
    company_id: COMPANY,
    code: '4150',
    known_as: '',
    name_ar: 'إيرادات عقود الصيانة',
    name_en: 'إيرادات عقود الصيانة',
    type: 'REVENUE',
    category: 'GENERAL',
    parent_id: idOf('411000'),
    is_parent: 0,
    is_posting: 1,
    is_system: 0,
    is_active: 1,
    balance: 0,
  })
  assert.equal(flagsOf('411000'), '10')
  const flags = [{ is_posting: false }, { is_parent: true, is_posting: true }].map((data, i) => {
    createAccount(ctx, { ...CONTRACTS, code: 4160 + i, ...data })
    return flagsOf(String(4160 + i))
  })
  assert.deepEqual(flags, ['00', '10'])
})

it('refuses accounts without code, name or type, duplicate codes and unknown parents', () => {
  const { id: strange } = insertAccount(OTHER_COMPANY, {
    code: '1',
    name_ar: 'أصول',
    type: 'ASSET',
    category: null,
  })
  const refused: [AccountData, string][] = [
    [{ code: ' ' }, 'كود الحساب مطلوب.'],
    [{ name_ar: '' }, 'اسم الحساب بالعربية مطلوب.'],
    [{ type: undefined }, 'نوع الحساب المالي مطلوب.'],
    [{ type: 'CASH' }, 'نوع الحساب المالي مطلوب.'],
    [{ code: ' 121 ' }, 'كود الحساب ( 121 ) مسجل بالفعل.'],
    [{ parent_id: strange }, 'الحساب الرئيسي المحدد غير موجود.'],
  ]
  for (const [data, message] of refused)
    assert.equal(
      refusal(() => createAccount(ctx, { ...CONTRACTS, ...data })),
      message,
    )
})

it('changes only the sent fields of an account, and refuses moves that break the tree', () => {
  const before = getAccountByCode(COMPANY, '321009') as Account
  const edited = updateAccount(ctx, before.id, { name_en: ' ', category: '', parent_id: idOf('327') })
  const changes = { name_en: null, category: null, parent_id: idOf('327') }
  assert.deepEqual(edited, { ...before, ...changes })

  const refused: [code: string, AccountData, string][] = [
    ['321', { code: '322' }, 'كود الحساب (322) مستخدم لحساب آخر.'],
    ['321', { parent_id: idOf('321') }, 'لا يمكن تعيين الحساب كحساب رئيسي لنفسه.'],
    ['321', { parent_id: 'none' }, 'الحساب الرئيسي المحدد غير موجود.'],
    [
      '12',
      { parent_id: idOf('121000') },
      'لا يمكن تعيين هذا الحساب كحساب رئيسي لأنه يؤدي إلى حلقة دائرية مفرغة (Circular Reference).',
    ],
    [
      '121',
      { is_posting: true },
      'لا يمكن تحويل هذا الحساب إلى حساب فرعي يقبل الترحيل لأنه يحتوي على حسابات تابعة له بالفعل.',
    ],
    ['1', { is_active: 0 }, 'لا يمكن تعطيل الحسابات الجذرية الرئيسية للنظام (1، 2، 3، 4).'],
  ]
  for (const [code, data, message] of refused) {
    const account = getAccountByCode(COMPANY, code) as Account
    assert.equal(
      refusal(() => updateAccount(ctx, account.id, data)),
      message,
    )
    assert.deepEqual(getAccount(COMPANY, account.id), account)
  }
})

it('places an account without a parent by template or code', () => {
  const parentOf = ({ parent_id }: Account) => getAccount(COMPANY, parent_id)?.code
  for (const { code, parent_code } of UNIVERSAL_CHART_OF_ACCOUNTS)
    if (parent_code)
      assert.equal(parentOf(updateAccount(ctx, idOf(code), { parent_id: '' })), parent_code, code)
  const renamed = updateAccount(ctx, idOf('311006'), { code: '5001', parent_id: null })
  assert.equal(parentOf(renamed), '311')

  const add = (code: string, type: string) => createAccount(ctx, { code, name_ar: 'حساب', type })
  assert.equal(parentOf(add('1010', 'ASSET')), '121')
  // Older charts use this code for another type.
  assert.equal(parentOf(add('5010', 'LIABILITY')), '23')
})

it('derives group and posting flags from the form and the children', () => {
  const wanted: [code: string, AccountData, flags: string][] = [
    ['321001', { is_posting: false }, '10'],
    ['321001', { is_posting: true }, '01'],
    ['321001', { is_parent: false, is_posting: false }, '00'],
    ['321001', { is_parent: true, is_posting: true }, '10'],
    ['321001', { is_parent: false }, '00'],
    ['321', { name_ar: 'الأجور' }, '10'],
    ['321', { is_parent: false, is_posting: false }, '10'],
  ]
  for (const [code, data, flags] of wanted) {
    updateAccount(ctx, idOf(code), data)
    assert.equal(flagsOf(code), flags, `${code} ${JSON.stringify(data)}`)
  }
})

describe('the type of an account', () => {
  const OTHER_TYPE = /نوع الحساب لا يتفق مع نوع حسابه الرئيسي/
  const change = (code: string, data: AccountData) => updateAccount(ctx, idOf(code), data)

  it('must match its parent, in new and existing accounts', () => {
    assert.match(
      refusal(() => createAccount(ctx, { ...CONTRACTS, parent_id: idOf('124') })),
      OTHER_TYPE,
    )
    assert.match(
      refusal(() => change('329000', { type: 'ASSET' })),
      OTHER_TYPE,
    )
    assert.match(
      refusal(() => change('329000', { parent_id: idOf('124') })),
      OTHER_TYPE,
    )
    // Liabilities and equity share a root.
    const capital = { code: '29', name_ar: 'احتياطيات', type: 'EQUITY', parent_id: idOf('2') }
    assert.equal(createAccount(ctx, capital).type, 'EQUITY')
    // Mismatches from earlier versions do not prevent renaming.
    updateRow('accounts', idOf('329000'), { type: 'ASSET' })
    assert.equal(change('329000', { name_ar: 'تأمينات' }).type, 'ASSET')
  })

  it('can change together with the parent, also for descendants, without changing the balance', () => {
    updateRow('accounts', idOf('329000'), { balance: 70 })
    const groups = { ASSET: '124', LIABILITY: '233', REVENUE: '42', EXPENSE: '32' }
    const balances = Object.entries(groups).map(([type, group]) => {
      assert.equal(change('329', { type, parent_id: idOf(group) }).type, type)
      const { balance, type: below } = getAccountByCode(COMPANY, '329000') as Account
      return [below, balance]
    })
    assert.deepEqual(balances, [
      ['ASSET', 70],
      ['LIABILITY', -70],
      ['REVENUE', -70],
      ['EXPENSE', 70],
    ])
  })

  it('cannot change for accounts of suppliers and their groups', () => {
    insertRow('suppliers', { id: 'mills', company_id: COMPANY, code: 'S-1', name: 'مطاحن النيل' })
    for (const id of [ensureSupplierAccount(COMPANY, 'mills')?.id ?? '', idOf('231')])
      assert.match(
        refusal(() => updateAccount(ctx, id, { type: 'ASSET', parent_id: idOf('124') })),
        /لأنه من حسابات العملاء أو الموردين/,
      )
  })

  it('cannot change for accounts with entries, unless the account is moved', () => {
    const insurance = idOf('329000')
    const cash = idOf('121000')
    const entry = { company_id: COMPANY, entry_number: 'JE-1', date: '2026-01-05', description: '' }
    insertEntry({ ...entry, created_by: null, reference_type: 'MANUAL' }, [
      { account_id: insurance, debit: 25000 },
      { account_id: cash, credit: 25000 },
    ])
    updateRow('accounts', insurance, { parent_id: null })
    for (const data of [{ type: 'ASSET' }, { type: 'ASSET', parent_id: null }])
      assert.match(
        refusal(() => change('329000', data)),
        /إلا بنقله في الخطوة نفسها/,
      )
    assert.equal(change('329000', { type: 'ASSET', parent_id: idOf('124') }).balance, 25000)
  })

  it('cannot change if that would change the profit of a closed year or month', () => {
    const fiscal_year_id = addYear(2026)
    const days = { start_date: '2026-01-01', end_date: '2026-01-31' }
    insertRow('accounting_periods', {
      id: 'january',
      company_id: COMPANY,
      fiscal_year_id,
      name: 'يناير',
      ...days,
    })
    const entry = { company_id: COMPANY, entry_number: 'JE-1', date: '2026-01-05', description: '' }
    insertEntry({ ...entry, created_by: null, reference_type: 'MANUAL' }, [
      { account_id: idOf('329000'), debit: 400 },
      { account_id: idOf('121000'), credit: 400 },
    ])
    const toAsset = () => change('329', { type: 'ASSET', parent_id: idOf('124') })
    const closings: [table: string, id: string, closed: Row, open: Row][] = [
      ['fiscal_years', fiscal_year_id, { is_closed: 1 }, { is_closed: 0 }],
      ['accounting_periods', 'january', { status: 'CLOSED' }, { status: 'OPEN' }],
    ]
    for (const [table, id, closed, open] of closings) {
      updateRow(table, id, closed)
      assert.match(refusal(toAsset), /قيود في فترة مغلقة \((سنة 2026|يناير)\)/)
      updateRow(table, id, open)
    }
    assert.equal(toAsset().type, 'ASSET')
    clearCalendar()
  })
})

it('changes a protected chart only with the password', () => {
  settings.write(COMPANY, 'tx_protection_enabled', 'true', 'security')
  settings.write(COMPANY, 'tx_protection_password_hash', hashPassword('0000'), 'security')
  const id = idOf('329002')
  const sensitive = [
    (who = ctx) => updateAccount(who, id, { name_ar: 'اتصالات' }),
    (who = ctx) => toggleAccountActive(who, id, false),
    (who = ctx) => deleteAccount(who, id),
  ]
  try {
    for (const act of sensitive) assert.match(refusal(act), /محمي بكلمة مرور المدير/)
    assert.equal(getAccount(COMPANY, id)?.is_active, 1)
    for (const act of sensitive) act(ctxOf(ADMIN, { managerApproval: { password: '0000' } }))
    assert.equal(getAccount(COMPANY, id), undefined)
  } finally {
    settings.remove(COMPANY, 'tx_protection_enabled')
  }
})

it('returns all reasons against a deletion at once', () => {
  const id = idOf('121')
  const entry = {
    company_id: COMPANY,
    entry_number: 'JE-1',
    date: '2026-01-05',
    description: '',
    created_by: null,
  }
  insertEntry({ ...entry, reference_type: 'MANUAL' }, [
    { account_id: id, debit: 1250.5 },
    { account_id: idOf('411000'), credit: 1250.5 },
  ])
  insertRow('customers', {
    id: 'c1',
    company_id: COMPANY,
    name: 'عميل',
    account_id: id,
    advance_account_id: id,
  })
  for (const table of ['suppliers', 'warehouses', 'employees'])
    insertRow(table, { id: 'x1', company_id: COMPANY, name: 'س', account_id: id })

  const { reasons, canDelete, canDeactivate } = checkAccountDeletionSafety(COMPANY, id)
  assert.deepEqual([canDelete, canDeactivate], [false, true])
  assert.deepEqual(reasons, [
    'لا يمكن حذف الحساب لوجود 7 حساب(ات) فرعية تابعة له في شجرة الحسابات (121000 - الخزينة الرئيسية، 121001 - خزينة الفرع، 121002 - خزينة العملات الأجنبية وغيرها (إجمالي 7 حساب)). يرجى نقل أو حذف الحسابات التابعة أولاً.',
    'لا يمكن حذف الحساب لوجود 1 حركة/قيد محاسبي مسجل عليه في دفتر اليومية العامة (طبقاً للمعايير المحاسبية لا يجوز حذف حسابات ذات حركة).',
    'لا يمكن حذف الحساب لأن رصيده الحالي غير صفري (1,250.5 جنيه). يجب تسوية وتصفية الرصيد قبل الحذف.',
    'لا يمكن حذف الحساب لارتباطه كحساب مدين رئيسي لـ 1 من العملاء.',
    'لا يمكن حذف الحساب لارتباطه كحساب دفعات مقدمة لـ 1 من العملاء.',
    'لا يمكن حذف الحساب لارتباطه كحساب دائن رئيسي لـ 1 من الموردين.',
    'لا يمكن حذف الحساب لارتباطه كمستودع مخزون لـ 1 من المخازن.',
    'لا يمكن حذف الحساب لارتباطه كحساب مالي لـ 1 من الموظفين في سجل الموارد البشرية.',
  ])
  assert.equal(
    refusal(() => deleteAccount(ctx, id)),
    reasons.join('\n'),
  )
  assert.deepEqual(checkAccountDeletionSafety(COMPANY, idOf('1')).canDeactivate, false)
})

it('names the remaining balance of an account in the currency of the company', () => {
  const id = idOf('329002')
  updateRow('accounts', id, { balance: 1250.5 })
  try {
    for (const [currency, amount] of [
      ['EGP', '1,250.5 جنيه'],
      ['SAR', '1,250.5 ريال سعودي'],
      ['TRY', '1,250.5 TRY'],
    ]) {
      updateRow('companies', COMPANY, { currency })
      const { reasons } = checkAccountDeletionSafety(COMPANY, id)
      assert.match(reasons.join(), new RegExp(`\\(${amount}\\)`))
    }
  } finally {
    updateRow('companies', COMPANY, { currency: 'EGP' })
  }
})

it('stores a deleted code once, with the time of the last deletion', () => {
  const remembered = () => db.all("SELECT deleted_at FROM deleted_account_codes WHERE code = '329002'")
  deleteAccount(ctx, idOf('329002'))
  updateRow('accounts', idOf('329001'), { code: '329002', balance: 0.001 })
  db.run("UPDATE deleted_account_codes SET deleted_at = '2020-01-01 00:00:00'")
  const { code } = deleteAccount(ctx, idOf('329002'))
  assert.equal(code, '329002')
  assert.equal(remembered().length, 1)
  assert.notDeepEqual(remembered(), [{ deleted_at: '2020-01-01 00:00:00' }])
})

it('refuses to deactivate root accounts, but activates them', () => {
  const root = idOf('1')
  assert.match(
    refusal(() => toggleAccountActive(ctx, root, false)),
    /الجذرية/,
  )
  assert.equal(toggleAccountActive(ctx, root, true).is_active, 1)
  assert.equal(toggleAccountActive(ctx, idOf('121003'), false).is_active, 0)
  assert.equal(getAccountByCode(COMPANY, '121003')?.is_active, 0)
})

it('recognises an account that was deleted and added again, but no other use of its code', () => {
  const addAgain = (code: string, below: string, type = 'EXPENSE') => {
    deleteAccount(ctx, idOf(code))
    return createAccount(ctx, { code, name_ar: 'مرتبات', type, parent_id: idOf(below) }).known_as
  }
  assert.equal(addAgain('321000', '321'), null)
  assert.equal(addAgain('325000', '327'), '')
})

it('keeps a cash box with movements in use, instead of making it the group of a new one', () => {
  const entry = {
    company_id: COMPANY,
    entry_number: 'JE-2',
    date: '2026-01-05',
    description: '',
    created_by: null,
  }
  insertEntry({ ...entry, reference_type: 'MANUAL' }, [
    { account_id: idOf('121000'), debit: 5 },
    { account_id: idOf('411000'), credit: 5 },
  ])
  const below = (code: string) => ({
    code: `${code}9`,
    name_ar: 'درج الكاشير',
    type: 'ASSET',
    parent_id: idOf(code),
  })
  assert.match(
    refusal(() => createAccount(ctx, below('121000'))),
    /اختر الحساب الرئيسي \(121 -/,
  )
  assert.match(
    refusal(() => updateAccount(ctx, idOf('121000'), { is_posting: false })),
    /عليه حركات/,
  )
  assert.equal(getAccountByCode(COMPANY, '121000')?.is_posting, 1)
  const { id } = createAccount(ctx, below('121001'))
  assert.match(
    refusal(() => updateAccount(ctx, id, { parent_id: idOf('121000') })),
    /عليه حركات/,
  )
})
