import assert from 'node:assert/strict'
import { globSync, readFileSync } from 'node:fs'
import { it } from 'node:test'
import { db } from '../src/db/connections.ts'
import { readAccounts } from '../src/ledger/chart/accountList.ts'
import { type Account, getAccountByCode, LEGACY_PARENT_CODE_MAP } from '../src/ledger/chart/accounts.ts'
import { createAccount } from '../src/ledger/chart/maintenance.ts'
import { paymentAccounts } from '../src/ledger/chart/paymentAccounts.ts'
import { completeChart, seedDefaultAccounts } from '../src/ledger/chart/template.ts'
import { COMPANY } from './company.ts'
import { fillCompanyWithLongTexts } from './companyWithLongTexts.ts'
import { ctxOf } from './users.ts'

/** All numbers in the source code that could be the code of an account. */
const codes = new Set(
  globSync('{core,src}/**/*.ts')
    .filter((file) => !/\.(test|bench|fixture)\.ts$|migrations/.test(file))
    .flatMap((file) => readFileSync(file, 'utf8').match(/(?<![\w.#])[1-9]\d{2,6}(?![\w.])/g) ?? []),
)

/**
 * Runs all kinds of business for a company and rolls them back. If `type` is given, the company has first
 * added accounts of its own with all these codes.
 */
function runBusiness(type?: Account['type']) {
  const undone = new Error('undone')
  let books: { own: Account[]; others: string[]; money: string[] } | undefined
  try {
    db.transaction(() => {
      seedDefaultAccounts(COMPANY)
      // Accounts with these codes become cash accounts, which payments may choose.
      const isMoney = (code: string) => LEGACY_PARENT_CODE_MAP.get(code) === '121'
      const free = type ? [...codes].filter((code) => !getAccountByCode(COMPANY, code) && !isMoney(code)) : []
      const own = free.map((code) => createAccount(ctxOf(), { code, name_ar: `حساب ${code}`, type }))
      fillCompanyWithLongTexts()
      completeChart(COMPANY)
      const ids = new Set(own.map(({ id }) => id))
      const accounts = readAccounts(COMPANY)
      assert.deepEqual(
        accounts.filter(({ id }) => ids.has(id)),
        own.toSorted((a, b) => (a.code < b.code ? -1 : 1)),
      )
      const others = accounts
        .filter(({ id }) => !ids.has(id))
        .map(({ name_ar, balance, known_as, code }) => `${known_as ?? code} ${name_ar} ${balance.toFixed(2)}`)
      books = { own, others, money: paymentAccounts(COMPANY).map(({ code }) => code) }
      throw undone
    })
  } catch (error) {
    if (error !== undone) throw error
  }
  return books as NonNullable<typeof books>
}

it('posts nothing to accounts that a company has added, whatever their code and type', () => {
  const { others, money } = runBusiness()
  for (const type of ['ASSET', 'LIABILITY', 'EQUITY', 'REVENUE', 'EXPENSE'] as const) {
    const books = runBusiness(type)
    assert.ok(books.own.some(({ code }) => code === '1200'))
    assert.deepEqual(books.others.sort(), others.sort(), type)
    assert.deepEqual(books.money, money)
  }
})
