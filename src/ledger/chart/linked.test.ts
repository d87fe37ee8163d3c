import assert from 'node:assert/strict'
import { beforeEach, describe, it } from 'node:test'
import { COMPANY, OTHER_COMPANY } from '../../../tests/company.ts'
import { db } from '../../db/connections.ts'
import { insertRow, updateRow } from '../../db/rows.ts'
import type { Row } from '../../db/sql.ts'
import { type Account, getAccount, getAccountByCode, insertAccount, type NewAccount } from './accounts.ts'
import { deletedAccountCodes, rememberDeletedCode } from './codes.ts'
import { ensureAccount } from './guaranteed.ts'
import type { GuaranteedCode } from './guaranteedChart.ts'
import {
  dropLinkedAccount,
  ensureCustomerAdvanceAccount,
  ensureDefaultWarehouse,
  ensureLinkedAccount,
  ensureWarehouseSubaccount,
  type Holder,
  type LinkedKind,
  repairWarehouseAccountingLinks,
  syncAllCustomerAndSupplierAccounts,
} from './linked.ts'

beforeEach(() => {
  for (const table of ['customers', 'suppliers', 'employees', 'warehouses', 'journal_entries', 'accounts'])
    db.run(`DELETE FROM ${table}`)
  db.run('DELETE FROM deleted_account_codes')
})

let count = 0

function add(table: string, row: Row, company_id = COMPANY): string {
  const id = `row_${++count}`
  insertRow(table, { id, company_id, ...row })
  return id
}

function addAccount(
  code: string,
  name_ar: string,
  parent?: GuaranteedCode,
  more: Partial<NewAccount> = {},
): Account {
  const parent_id = parent && ensureAccount(COMPANY, parent).id
  return insertAccount(COMPANY, { code, name_ar, type: 'ASSET', category: null, parent_id, ...more })
}

/** Runs `work` twice and checks that the second run writes nothing. */
function assertRepeatable<T>(work: () => T): T {
  work()
  const written = () => db.get<{ n: number }>('SELECT total_changes() AS n')?.n
  const before = written()
  const result = work()
  assert.equal(written(), before, 'the second run writes nothing')
  return result
}

interface Numbering {
  kind: LinkedKind
  table: string
  row?: Row
  parent: GuaranteedCode
  /** A shared account with the holder's name, which must not be linked. */
  sundry?: string
  /** Codes of the first two accounts, and of one created after the first was deleted. */
  codes: [first: string, second: string, afterDeletion: string]
}

const numberings: Numbering[] = [
  {
    kind: 'customer',
    table: 'customers',
    parent: '122000',
    sundry: '1220000',
    codes: ['1220001', '1220002', '1220001'],
  },
  {
    kind: 'customer',
    table: 'customers',
    row: { sector: 'GOVERNMENT' },
    parent: '122001',
    sundry: '1221000',
    codes: ['1221001', '1221002', '1221003'],
  },
  {
    kind: 'supplier',
    table: 'suppliers',
    parent: '231000',
    sundry: '2310000',
    codes: ['2310001', '2310002', '2310003'],
  },
  {
    kind: 'supplier',
    table: 'suppliers',
    row: { supplier_type: 'مورد خارجي' },
    parent: '231001',
    sundry: '2311000',
    codes: ['2311001', '2311002', '2311003'],
  },
  {
    kind: 'advance',
    table: 'customers',
    parent: '233001',
    codes: ['233001001', '233001002', '233001003'],
  },
  { kind: 'employee', table: 'employees', parent: '235', codes: ['235001', '235002', '235003'] },
  { kind: 'warehouse', table: 'warehouses', parent: '123', codes: ['123000', '123001', '123002'] },
]

describe('links an existing account of the same name, or creates one', () => {
  for (const { kind, table, row, parent, sundry, codes } of numberings) {
    const ensure = (id: string) => assertRepeatable(() => ensureLinkedAccount(COMPANY, kind, id)) as Account
    const link = kind === 'advance' ? 'advance_account_id' : 'account_id'
    const linkOf = (id: string) => db.get(`SELECT ${link} AS id FROM ${table} WHERE id = ?`, id)?.id
    const name = (own: string) => (kind === 'advance' ? `دفعات مقدمة - ${own}` : own)
    const english = (own: string) => (kind === 'advance' ? `Customer Advances - ${own}` : own)

    it(`for a ${kind} below ${parent}`, () => {
      if (sundry) addAccount(sundry, 'نور', parent)
      addAccount('999', name('نور'), parent, { is_parent: 1, is_posting: 0 })
      const addHolder = (own: string) => add(table, { name: own, ...row })

      const first = addHolder('نور')
      const namesake = addHolder('نور')
      const account = ensure(first)
      assert.deepEqual([account.code, account.name_ar, linkOf(first)], [codes[0], name('نور'), account.id])
      assert.equal(account.parent_id, getAccountByCode(COMPANY, parent)?.id)
      assert.deepEqual([account.is_posting, account.is_parent], [1, 0])
      assert.equal(ensure(namesake).code, codes[1], 'two holders with the same name get separate accounts')

      updateRow(table, first, { name: 'نور الدين' })
      const renamed = { name_ar: name('نور الدين'), name_en: english('نور الدين') }
      assert.deepEqual(ensure(first), { ...account, ...renamed })

      // Deleting a holder also deletes an account without entries, and blocks its code.
      db.run(`DELETE FROM ${table} WHERE id = ?`, first)
      assert.equal(dropLinkedAccount(COMPANY, account.id)?.id, account.id)
      assert.deepEqual(deletedAccountCodes(COMPANY), parent === '122000' ? [] : [account.code])
      assert.equal(ensure(addHolder('سلمى')).code, codes[2])

      const free = addAccount('888', name('هدى'), parent)
      const heir = addHolder('هدى')
      assert.deepEqual([ensure(heir).id, linkOf(heir)], [free.id, free.id])
      updateRow(table, heir, { [link]: getAccountByCode(COMPANY, parent)?.id })
      assert.equal(ensure(heir).id, free.id, 'replaces a link to the group')

      assert.equal(ensureLinkedAccount(OTHER_COMPANY, kind, heir), undefined)
    })
  }
})

describe('accounts of customers and suppliers', () => {
  it('follow name, group and balance, and keep their codes', () => {
    const id = add('customers', { name: 'نور', balance: 40 })
    const before = ensureLinkedAccount(COMPANY, 'customer', id) as Account
    assert.deepEqual([before.code, before.balance], ['1220001', 40])

    updateRow('customers', id, { name: 'نور الدين', sector: 'EXTERNAL', balance: 150 })
    const after = assertRepeatable(() => ensureLinkedAccount(COMPANY, 'customer', id)) as Account
    const parent_id = getAccountByCode(COMPANY, '122001')?.id
    const changes = { name_ar: 'نور الدين', name_en: 'نور الدين', parent_id, balance: 150 }
    assert.deepEqual(after, { ...before, ...changes })
    assert.deepEqual(getAccount(COMPANY, after.id), after)

    for (const [stored, shown] of [
      [149.9995, 149.9995],
      [149.99, 150],
    ]) {
      updateRow('accounts', after.id, { balance: stored })
      assert.equal(ensureLinkedAccount(COMPANY, 'customer', id)?.balance, shown)
    }
  })

  it('are never shared', () => {
    const shared = addAccount('1220005', 'نور', '122000')
    const [first, second] = ['نور', 'هدى'].map((name) => add('customers', { name, account_id: shared.id }))
    assert.equal(ensureLinkedAccount(COMPANY, 'customer', first as string)?.code, '1220001')
    assert.equal(ensureLinkedAccount(COMPANY, 'customer', second as string)?.id, shared.id)
  })

  it('are found below a wrong parent, but preferably below the right one', () => {
    addAccount('2319', 'نور', '231')
    addAccount('2311007', 'هدى', '12')
    addAccount('77', 'علي', '12')
    addAccount('2310', 'سلمى', '231')
    addAccount('2311003', 'سلمى', '231001')
    const found = ['نور', 'هدى', 'علي', 'سلمى'].map((name) =>
      ensureLinkedAccount(COMPANY, 'supplier', add('suppliers', { name, supplier_type: 'FOREIGN' })),
    )
    assert.deepEqual(
      found.map((account) => account?.code),
      ['2319', '2311007', '2311008', '2311003'],
    )
    const parent = getAccountByCode(COMPANY, '231001')?.id
    assert.ok(found.every((account) => account?.parent_id === parent))
  })

  it('can reuse a deleted code, which is then no longer blocked', () => {
    rememberDeletedCode(COMPANY, '1220001')
    const id = add('customers', { name: 'نور' })
    assert.equal(ensureLinkedAccount(COMPANY, 'customer', id)?.code, '1220001')
    assert.deepEqual(deletedAccountCodes(COMPANY), [])
  })

  it('can be created before their holder is stored', () => {
    const customer: Holder = { id: 'row_later', name: 'نور', sector: 'خارجي', balance: 12.5 }
    const account = ensureLinkedAccount(COMPANY, 'customer', customer)
    assert.deepEqual([account?.code, account?.balance], ['1221001', 12.5])
    assert.throws(() => ensureCustomerAdvanceAccount(COMPANY, 'row_later'), {
      message: 'بيانات العميل غير موجودة.',
    })
  })
})

it('creates an account for a holder without a name', () => {
  const unnamed = (kind: LinkedKind) => {
    const { name_ar, name_en } = ensureLinkedAccount(COMPANY, kind, {}) as Account
    return [name_ar, name_en]
  }
  assert.deepEqual(unnamed('customer'), ['عميل', 'Customer'])
  assert.deepEqual(unnamed('advance'), ['دفعات مقدمة من العميل', 'Customer Advances'])
  assert.deepEqual(unnamed('warehouse'), ['مستودع', 'مستودع'])
  const employee = add('employees', { first_name: 'سلمى', last_name: 'فؤاد' })
  assert.equal(ensureLinkedAccount(COMPANY, 'employee', employee)?.name_ar, 'سلمى فؤاد')
})

it('keeps an account with entries when its holder is deleted', () => {
  const id = add('suppliers', { name: 'نور' })
  const account = ensureLinkedAccount(COMPANY, 'supplier', id) as Account
  postTo(account)
  db.run('DELETE FROM suppliers WHERE id = ?', id)
  assert.equal(dropLinkedAccount(COMPANY, account.id), undefined)
  assert.ok(getAccount(COMPANY, account.id))
})

function postTo(account: Account): void {
  const entry_id = add('journal_entries', { date: '2026-03-15' })
  insertRow('journal_lines', { id: `line_${entry_id}`, entry_id, account_id: account.id, debit: 80 })
}

describe('the single inventory account of old charts', () => {
  const OLD_NAME = 'مخزون البضائع والمواد الخام'
  let old: Account
  beforeEach(() => {
    old = addAccount('1200', OLD_NAME, '12', { balance: 80 })
    postTo(old)
  })
  const addWarehouse = (row: Row) => add('warehouses', row)
  const codeAndName = (account?: Account) => [account?.id === old.id, account?.code, account?.name_ar]

  it('becomes the account of the first warehouse and keeps its entries', () => {
    addAccount('123000', 'المستودع الرئيسي', '123')
    const id = addWarehouse({ name: 'الجيزة', account_id: old.id })
    const account = assertRepeatable(() => ensureWarehouseSubaccount(COMPANY, id)) as Account
    assert.deepEqual([...codeAndName(account), account.balance], [true, '123000', 'الجيزة', 80])
    assert.equal(account.parent_id, getAccountByCode(COMPANY, '123')?.id)
    assert.equal(db.get('SELECT COUNT(*) AS n FROM accounts WHERE code = ?', '123000')?.n, 1)
  })

  it('is renamed if its warehouse still has the old account name', () => {
    const id = addWarehouse({ name: OLD_NAME, is_default: 1 })
    assert.deepEqual(codeAndName(ensureWarehouseSubaccount(COMPANY, id)), [
      true,
      '123000',
      'المستودع الرئيسي',
    ])
  })

  it('keeps its code while another account uses the new one, and is checked at every start', () => {
    postTo(addAccount('123000', 'المستودع الرئيسي', '123'))
    const id = addWarehouse({ name: 'الجيزة', account_id: old.id })
    for (let start = 0; start < 2; start++) {
      assert.deepEqual(repairWarehouseAccountingLinks(), { repairedCount: 1 })
      assert.deepEqual(codeAndName(getAccountByCode(COMPANY, '1200')), [true, '1200', 'الجيزة'])
    }
    const second = ensureWarehouseSubaccount(COMPANY, addWarehouse({ name: 'أسوان' }))
    assert.deepEqual(
      codeAndName(second),
      [false, '123001', 'أسوان'],
      'a second warehouse gets its own account',
    )
    assert.equal(db.get('SELECT account_id FROM warehouses WHERE id = ?', id)?.account_id, old.id)
  })
})

describe('the default warehouse', () => {
  it('is the marked one or the oldest, and is never created', () => {
    assert.equal(ensureDefaultWarehouse(COMPANY), undefined)
    const oldest = add('warehouses', { name: 'الجيزة', created_at: '2025-01-01' })
    const newer = add('warehouses', { name: 'أسوان', created_at: '2025-02-01' })
    assert.equal(ensureDefaultWarehouse(COMPANY)?.id, oldest)
    updateRow('warehouses', newer, { is_default: 1 })
    const { id, account_id } = ensureDefaultWarehouse(COMPANY) ?? {}
    assert.deepEqual([id, getAccount(COMPANY, account_id)?.name_ar], [newer, 'أسوان'])
  })

  it('takes over the account of the template, unless another warehouse has it', () => {
    const first = addAccount('123000', 'المستودع الرئيسي', '123')
    const id = add('warehouses', { name: 'الجيزة', is_default: 1 })
    assert.deepEqual(
      assertRepeatable(() => ensureWarehouseSubaccount(COMPANY, id)),
      {
        ...first,
        name_ar: 'الجيزة',
        name_en: 'الجيزة',
      },
    )
    const next = add('warehouses', { name: 'أسوان', is_default: 1 })
    assert.equal(ensureWarehouseSubaccount(COMPANY, next)?.code, '123001')
  })
})

it('links missing accounts of all companies at the start', () => {
  for (const company of [COMPANY, OTHER_COMPANY]) {
    add('customers', { name: 'نور' }, company)
    add('suppliers', { name: 'هدى', is_active: 0, account_id: null }, company)
    add('warehouses', { name: 'الجيزة' }, company)
  }
  const one = { customerLinked: 1, supplierLinked: 1, warehouseRepaired: 1 }
  assert.deepEqual(syncAllCustomerAndSupplierAccounts(COMPANY), one)
  assert.deepEqual(syncAllCustomerAndSupplierAccounts(), one)
  assert.deepEqual(Object.values(syncAllCustomerAndSupplierAccounts()), [0, 0, 0])
})
