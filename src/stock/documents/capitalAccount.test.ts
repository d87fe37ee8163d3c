import assert from 'node:assert/strict'
import { beforeEach, describe, it } from 'node:test'
import { COMPANY } from '../../../tests/company.ts'
import { settings } from '../../company/settings.ts'
import { db } from '../../db/connections.ts'
import type { Refusal } from '../../http/refusal.ts'
import { getAccount, insertAccount, type NewAccount } from '../../ledger/chart/accounts.ts'
import { requireCapitalAccount, resolveCapitalAccount } from './capitalAccount.ts'

beforeEach(() => {
  db.run('DELETE FROM accounts')
  settings.remove(COMPANY, 'capital_account_code')
})

const equity = { type: 'EQUITY', category: 'EQUITY' } as const
const group = { is_parent: 1, is_posting: 0 } as const

/** Creates accounts by code. The parent of each is the one with the longest code that its own code starts with. */
function chart(accounts: Record<string, Partial<NewAccount>>): void {
  const ids = new Map<string, string>()
  for (const [code, more] of Object.entries(accounts)) {
    const above = [...ids.keys()].findLast((parent) => code.startsWith(parent))
    const account = { code, name_ar: `حساب ${code}`, ...equity, parent_id: ids.get(above ?? ''), ...more }
    ids.set(code, insertAccount(COMPANY, account).id)
  }
}

const found = () => resolveCapitalAccount(COMPANY)?.code

describe('finding the capital account', () => {
  const charts: [what: string, Parameters<typeof chart>[0], code: string | undefined][] = [
    ['prefers the standard code', { 211000: {}, 3010: {} }, '211000'],
    ['accepts the only account below the standard code', { 211000: group, 2110001: {}, 3010: {} }, '2110001'],
    ['finds an account by its name', { 21: group, 215: { name_ar: 'رأس المال' }, 3010: {} }, '215'],
    ['finds the code of earlier versions', { 21: group, 3010: {}, 215: {} }, '3010'],
    ['accepts the only account below equity', { 21: group, 215: {} }, '215'],
    ['returns none if several accounts are possible', { 21: group, 215: {}, 216: {} }, undefined],
  ]
  for (const [what, accounts, code] of charts) {
    it(what, () => {
      chart(accounts)
      assert.equal(found(), code)
    })
  }

  it('prefers the account from the settings, if it accepts entries', () => {
    chart({ 211000: {}, 3010: {}, 3: group })
    settings.write(COMPANY, 'capital_account_code', ' 3010 ', 'general')
    assert.equal(found(), '3010')
    settings.write(COMPANY, 'capital_account_code', '3', 'general')
    assert.equal(found(), '211000')
  })

  it('refuses to choose between several matching accounts', () => {
    chart({ 211000: group, 2110001: {}, 2110002: {} })
    // The refusal contains the accounts that the form offers. The chosen one is then used.
    assert.throws(found, (refusal: Refusal) => {
      const { accounts } = refusal.remedy as { accounts: { id: string; name: string }[] }
      assert.match(refusal.message, /عدة حسابات فرعية لرأس المال/)
      assert.deepEqual(
        accounts.map(({ name }) => name),
        ['2110001 - حساب 2110001', '2110002 - حساب 2110002'],
      )
      settings.write(COMPANY, 'capital_account_id', accounts[1]?.id ?? '', 'general')
      return refusal.code === 'NO_CAPITAL_ACCOUNT'
    })
    assert.equal(found(), '2110002')
    settings.remove(COMPANY, 'capital_account_id')
    db.run("DELETE FROM accounts WHERE code LIKE '211000%'")
    chart({ 215: { name_ar: 'رأس المال' }, 216: { name_en: 'Capital' } })
    assert.throws(found, /عدة حسابات باسم رأس المال/)
  })

  it('creates an account only if the company has no equity account', () => {
    chart({ 2: { ...group, type: 'LIABILITY' } })
    assert.equal(getAccount(COMPANY, resolveCapitalAccount(COMPANY)?.parent_id)?.code, '2')
    db.run('DELETE FROM accounts')
    assert.equal(getAccount(COMPANY, resolveCapitalAccount(COMPANY)?.parent_id)?.code, '21')
    db.run('UPDATE accounts SET is_active = 0')
    assert.throws(() => requireCapitalAccount(COMPANY), /تعذر العثور على حساب رأس المال المعتمد/)
  })
})
