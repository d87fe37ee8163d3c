import assert from 'node:assert/strict'
import { beforeEach, describe, it } from 'node:test'
import { assertBooksAgree } from '../../tests/books.ts'
import { addYear, clearCalendar } from '../../tests/fiscal.ts'
import { COMPANY, ctxOf, OTHER_COMPANY } from '../../tests/harness.ts'
import { settings } from '../company/settings.ts'
import { db } from '../db/connections.ts'
import { insertRow, updateRow } from '../db/rows.ts'
import type { RequestData } from '../http/requestFields.ts'
import { getAccount, getAccountByCode, insertAccount } from '../ledger/chart/accounts.ts'
import { deletedAccountCodes } from '../ledger/chart/codes.ts'
import { ensureAccount, ensureAllowedDiscountAccount } from '../ledger/chart/guaranteed.ts'
import { createFiscalYear } from '../ledger/fiscal/years.ts'
import { createJournalEntry } from '../ledger/journal/entries.ts'
import { CUSTOMERS, type Party, type PartyKind, SUPPLIERS } from './kinds.ts'
import { createParty, deleteParty, updateParty } from './maintenance.ts'
import { getParties, getParty } from './parties.ts'
import { repairSupplierAccountingLinks } from './repair.ts'

const KINDS = [CUSTOMERS, SUPPLIERS]
const ctx = ctxOf()

beforeEach(() => {
  clearCalendar()
  const tables = `sales_invoices purchase_invoices erp_payments customers suppliers accounts
    deleted_account_codes audit_logs`
  for (const table of tables.split(/\s+/)) db.run(`DELETE FROM ${table}`)
})

const openYear = () =>
  createFiscalYear(ctx, { name: '2026', start_date: '2026-01-01', end_date: '2026-12-31' })

const create = (kind: PartyKind, data: RequestData = {}) =>
  createParty(ctx, kind, { name: 'شركة الأمل', ...data })

const parentCode = ({ account_id }: Party) =>
  getAccount(COMPANY, getAccount(COMPANY, account_id)?.parent_id)?.code

/** Books an amount to the account of a party. A negative amount is a credit. */
function move({ account_id }: Party, debit: number, date = '2026-03-01'): void {
  const other = ensureAllowedDiscountAccount(COMPANY).id
  const lines = [
    { account_id, debit: Math.max(debit, 0), credit: Math.max(-debit, 0) },
    { account_id: other, debit: Math.max(-debit, 0), credit: Math.max(debit, 0) },
  ]
  createJournalEntry(ctx, { date, description: 'تسوية', status: 'POSTED', lines })
}

describe('party codes', () => {
  const numberings: [existing: string[], next: string][] = [
    [[], '0001'],
    [['0007', '0012'], '0013'],
    [['9999'], '10000'],
    [['أ-1', 'أ-2', 'أ-3'], '0004'],
    // Numbers with twenty digits are ignored, because they cannot be incremented exactly.
    [['0003', '9'.repeat(20)], '0004'],
    // Typed codes may be in lower case or end in a space.
    [['x12', '12 '], '0013'],
  ]
  for (const kind of KINDS) {
    it(`continue after the highest existing code of ${kind.table}`, () => {
      for (const [existing, next] of numberings) {
        db.run(`DELETE FROM ${kind.table}`)
        for (const code of existing) {
          const isRunning = /^\d/.test(code)
          insertRow(kind.table, {
            id: `p_${code}`,
            company_id: COMPANY,
            name: code,
            code: isRunning ? kind.codePrefix.toLowerCase() + code : code,
          })
        }
        assert.equal(create(kind).code, kind.codePrefix + next)
      }
    })

    it(`are unique among ${kind.table}, regardless of case`, () => {
      const { code } = create(kind, { code: ' Vip-3 ' })
      assert.equal(code, 'Vip-3')
      assert.throws(() => create(kind, { code: 'VIP-3 ' }), { message: kind.texts.codeTaken('VIP-3') })
      createParty(ctxOf('user_delta_admin'), kind, { name: 'غيرها', code: 'VIP-3' })
    })
  }
})

describe('the group of a party', () => {
  const groups: [PartyKind, said: unknown, stored: string, parent: string][] = [
    [CUSTOMERS, undefined, 'PRIVATE', '122000'],
    [CUSTOMERS, ' local', 'LOCAL', '122000'],
    [CUSTOMERS, 'تجزئة', 'PRIVATE', '122000'],
    [CUSTOMERS, 'foreign', 'EXTERNAL', '122001'],
    [CUSTOMERS, 'GOVERNMENT', 'GOVERNMENT', '122001'],
    [CUSTOMERS, 'جهة حكومية', 'EXTERNAL', '122001'],
    [SUPPLIERS, '', 'LOCAL', '231000'],
    [SUPPLIERS, 'import', 'LOCAL', '231000'],
    [SUPPLIERS, 'external', 'FOREIGN', '231001'],
    [SUPPLIERS, 'مورد خارجي', 'FOREIGN', '231001'],
  ]
  for (const [kind, said, stored, parent] of groups) {
    it(`stores ${said} as ${stored} and places the account below ${parent}`, () => {
      const party = create(kind, { [kind.group]: said })
      assert.deepEqual([party[kind.group], parentCode(party)], [stored, parent])
    })
  }

  it('moves the account when the group changes, but keeps its code', () => {
    for (const kind of KINDS) {
      const party = create(kind)
      const moved = updateParty(ctx, kind, party.id, { [kind.group]: 'EXTERNAL' })
      assert.equal(moved.account_code, party.account_code)
      assert.match(parentCode(moved) ?? '', /^(122|231)001$/)
      assert.equal(updateParty(ctx, kind, party.id, {})[kind.group], moved[kind.group])
    }
  })
})

describe('the form of a party', () => {
  it('changes the submitted fields and keeps the others', () => {
    for (const kind of KINDS) {
      const { id } = create(kind, { phone: '0100', email: 'a@b.example', credit_limit: '500' })
      const changed = updateParty(ctx, kind, id, { phone: '', email: null, code: 'X', address: ' القاهرة ' })
      const { phone, email, address, tax_number, code, name } = changed
      assert.deepEqual([phone, email, address, tax_number], ['', 'a@b.example', 'القاهرة', ''])
      assert.deepEqual([code, name], [`${kind.codePrefix}0001`, 'شركة الأمل'])
      assert.equal(changed.credit_limit, kind === CUSTOMERS ? 500 : undefined)
    }
  })

  it('requires a name for suppliers, and keeps the old name of a customer if the new one is empty', () => {
    for (const kind of KINDS)
      assert.throws(() => create(kind, { name: ' ' }), { message: kind.texts.nameless })
    const [customer, supplier] = [create(CUSTOMERS), create(SUPPLIERS)]
    assert.equal(updateParty(ctx, CUSTOMERS, customer.id, { name: ' ' }).name, 'شركة الأمل')
    assert.throws(() => updateParty(ctx, SUPPLIERS, supplier.id, { name: '' }), {
      message: SUPPLIERS.texts.nameless,
    })
    assert.equal(updateParty(ctx, SUPPLIERS, supplier.id, { name: 'النور' }).account_name, 'النور')
  })

  it('creates an advance account for a customer on request and renames it with the customer', () => {
    const customer = create(CUSTOMERS, { create_advance_account: true })
    assert.equal(customer.advance_account_code, '233001001')
    const { advance_account_name, account_name } = updateParty(ctx, CUSTOMERS, customer.id, { name: 'النور' })
    assert.deepEqual([account_name, advance_account_name], ['النور', 'دفعات مقدمة - النور'])
  })

  it('cannot read or change parties of another company', () => {
    for (const kind of KINDS) {
      const { id } = createParty(ctxOf('user_delta_admin'), kind, { name: 'الدلتا' })
      assert.equal(getParty(COMPANY, kind, id), undefined)
      assert.throws(() => updateParty(ctx, kind, id, { name: 'x' }), { message: kind.texts.unknown })
      assert.throws(() => deleteParty(ctx, kind, id), { message: kind.texts.unknown })
      assert.equal(getParties(OTHER_COMPANY, kind).length, 1)
    }
  })
})

describe('the list of parties', () => {
  it('shows the balance of the viewed fiscal year and the balance over all years', () => {
    const [customer, supplier] = [create(CUSTOMERS), create(SUPPLIERS)]
    const balances = () =>
      KINDS.flatMap((kind) => getParties(COMPANY, kind)).flatMap(({ balance, raw_balance }) => [
        balance,
        raw_balance,
      ])
    openYear()
    addYear(2025)
    move(customer, 500)
    move(supplier, -800)
    assert.deepEqual(balances(), [500, 500, 800, 800])
    assert.equal(getParty(COMPANY, SUPPLIERS, supplier.id)?.balance, 800)
    assertBooksAgree()

    settings.write(COMPANY, 'viewing_fiscal_year_id', 'fy_2025', 'general')
    assert.deepEqual(balances(), [0, 500, 0, 800])
    clearCalendar()
    assert.deepEqual(balances(), [500, 500, 800, 800])
  })

  it('creates missing accounts', () => {
    for (const kind of KINDS) {
      insertRow(kind.table, { id: 'old', company_id: COMPANY, code: 'A', name: 'قديم' })
      const [listed] = getParties(COMPANY, kind)
      assert.equal(listed?.account_name, 'قديم')
      assert.equal(getParty(COMPANY, kind, 'old')?.account_id, listed?.account_id)
    }
  })

  it('searches in name, codes, phone number and group', () => {
    const found = (search: string) => getParties(COMPANY, CUSTOMERS, search).map(({ name }) => name)
    create(CUSTOMERS, { name: 'Delta', phone: '0123' })
    create(CUSTOMERS, { name: 'النيل', sector: 'GOVERNMENT', create_advance_account: true })
    assert.deepEqual(found(''), ['النيل', 'Delta'])
    const searches = {
      elta: 'Delta',
      123: 'Delta',
      نيل: 'النيل',
      233001: 'النيل',
      govern: 'النيل',
      'cust-0002': 'النيل',
    }
    for (const [search, name] of Object.entries(searches)) assert.deepEqual(found(search), [name], search)
  })
})

describe('deleting a party', () => {
  it('deletes its accounts and does not reuse their codes', () => {
    const customer = create(CUSTOMERS, { sector: 'GOVERNMENT', create_advance_account: true })
    const supplier = create(SUPPLIERS)
    deleteParty(ctx, CUSTOMERS, customer.id)
    deleteParty(ctx, SUPPLIERS, supplier.id)
    const codes = [customer.account_code, customer.advance_account_code ?? '', supplier.account_code]
    for (const code of codes) assert.equal(getAccountByCode(COMPANY, code), undefined)
    assert.deepEqual(deletedAccountCodes(COMPANY).sort(), codes.sort())
    const recorded = db.all(
      "SELECT action, entity_name FROM audit_logs WHERE action LIKE 'DELETE%' ORDER BY action",
    )
    assert.deepEqual(recorded, [
      { action: 'DELETE_CUSTOMER', entity_name: 'شركة الأمل' },
      { action: 'DELETE_SUPPLIER', entity_name: 'شركة الأمل' },
    ])
  })

  it('keeps accounts that have entries', () => {
    openYear()
    for (const kind of KINDS) {
      const party = create(kind)
      move(party, 50)
      move(party, -50)
      deleteParty(ctx, kind, party.id)
      assert.ok(getAccount(COMPANY, party.account_id))
    }
    assertBooksAgree()
  })

  it('is refused while invoices, vouchers or a balance exist', () => {
    openYear()
    for (const kind of KINDS) {
      const { texts, holder } = kind
      const refused = (party: Party, message: string) =>
        assert.throws(() => deleteParty(ctx, kind, party.id), { message })
      const [invoiced, owing, paid] = [create(kind), create(kind), create(kind)]
      insertRow(kind.invoices, {
        id: `i_${holder}`,
        company_id: COMPANY,
        [`${holder}_id`]: invoiced.id,
        status: 'VOID',
      })
      refused(invoiced, texts.invoiced)

      updateRow(kind.table, owing.id, { balance: 0.002 })
      refused(owing, texts.unsettled(0.002))
      updateRow(kind.table, owing.id, { balance: 0.0005 })
      deleteParty(ctx, kind, owing.id)

      insertRow('erp_payments', {
        id: `v_${holder}`,
        company_id: COMPANY,
        voucher_number: holder,
        type: 'CUSTOMER_RECEIPT',
        party_id: paid.id,
        party_name: paid.name,
        account_id: paid.account_id,
        amount: 0,
      })
      updateRow(kind.table, paid.id, { balance: 5 })
      refused(paid, texts.recorded)
    }
  })

  it('is refused for a supplier with a balance in the current year, even if the total balance is zero', () => {
    openYear()
    const supplier = create(SUPPLIERS)
    move(supplier, -800)
    updateRow('suppliers', supplier.id, { balance: 0 })
    assert.throws(() => deleteParty(ctx, SUPPLIERS, supplier.id), { message: SUPPLIERS.texts.unsettled(800) })
  })

  it('is refused for a customer whose advance payment has not been used or paid back', () => {
    openYear()
    const customer = create(CUSTOMERS, { create_advance_account: true })
    const advances = { ...customer, account_id: `${customer.advance_account_id}` }
    move(advances, -900)
    const remove = () => deleteParty(ctx, CUSTOMERS, customer.id)
    assert.throws(remove, { message: CUSTOMERS.texts.unsettled(-900) })
    move(advances, 900)
    remove()
  })
})

it('repairs suppliers without a valid account and creates suppliers for unused accounts', () => {
  const [kept, moved, lost] = ['أ', 'ب', 'ج'].map((name) => create(SUPPLIERS, { name }))
  const parent = ensureAccount(COMPANY, '231001')
  updateRow('accounts', moved?.account_id ?? '', { parent_id: parent.id })
  updateRow('suppliers', lost?.id ?? '', { account_id: null })
  for (const [code, name_ar] of Object.entries({ 2311000: 'متنوعون', 2311004: 'مصنع الشرق' }))
    insertAccount(COMPANY, {
      code,
      name_ar,
      type: 'LIABILITY',
      category: null,
      parent_id: parent.id,
      balance: 70,
    })

  assert.deepEqual(repairSupplierAccountingLinks(COMPANY), { repairedSuppliers: 2, createdFromAccounts: 1 })
  assert.deepEqual(repairSupplierAccountingLinks(), { repairedSuppliers: 0, createdFromAccounts: 0 })
  const [found, ...others] = getParties(COMPANY, SUPPLIERS)
  const { code, name, supplier_type, raw_balance, account_code } = found as Party
  assert.deepEqual(
    [code, name, supplier_type, raw_balance, account_code],
    ['SUP-0004', 'مصنع الشرق', 'FOREIGN', 70, '2311004'],
  )
  assert.deepEqual(others.map(parentCode), ['231000', '231000', '231000'])
  assert.equal(others.at(-1)?.account_id, kept?.account_id)
})
