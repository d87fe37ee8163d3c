import assert from 'node:assert/strict'
import { it } from 'node:test'
import { ADMIN, CLERK, COMPANY, ctxOf } from '../../../tests/harness.ts'
import { db } from '../../db/connections.ts'
import { createFiscalYear } from '../fiscal/years.ts'
import { createJournalEntry } from '../journal/entries.ts'
import { getAccountByCode } from './accounts.ts'
import { createAccount, toggleAccountActive, updateAccount } from './maintenance.ts'
import { choosePaymentAccount, offeredPaymentAccounts, rememberPaymentAccount } from './paymentAccounts.ts'
import { seedDefaultAccounts } from './template.ts'

const ctx = ctxOf(ADMIN)
const idOf = (code: string) => getAccountByCode(COMPANY, code)?.id ?? ''

/** The codes of the accounts that are proposed for cash, transfers and cheques. */
const proposed = (userId: string) =>
  ['CASH', 'BANK', 'CHEQUE'].map((method) => {
    const { id, code } = choosePaymentAccount(ctxOf(userId), method)
    const [offered, ...others] = offeredPaymentAccounts(ctxOf(userId)).filter(({ proposed_for }) =>
      proposed_for.includes(method),
    )
    assert.deepEqual([offered?.id, others], [id, []])
    return code
  })

it('proposes the account that was used last for the payment method, by the user or else by a colleague', () => {
  seedDefaultAccounts(COMPANY)
  createFiscalYear(ctx, { name: '2026', start_date: '2026-01-01', end_date: '2026-12-31' })
  const add = (code: string, name_ar: string, category: string) =>
    createAccount(ctx, { code, name_ar, category, type: 'ASSET', parent_id: idOf('121') })
  add('12100', 'درج فرع الهرم', 'CASH')
  const wallet = add('12102', 'فودافون كاش', '')
  const cib = add('12101', 'CIB', 'BANK')
  assert.deepEqual(proposed(ADMIN), ['121000', '121004', '121004'])
  const recode = (code: string, from: string) => updateAccount(ctx, idOf(from), { code })
  recode('9', '121000')
  assert.deepEqual(proposed(ADMIN), ['9', '121004', '121004'])
  recode('121000', '9')

  // The company keeps its money there, but has not paid from there yet.
  const lines = [
    { account_id: wallet.id, debit: 100 },
    { account_id: cib.id, debit: 500 },
    { account_id: idOf('211000'), credit: 600 },
  ]
  createJournalEntry(ctx, { date: '2026-01-01', description: 'رصيد افتتاحي', status: 'POSTED', lines })
  assert.deepEqual(proposed(ADMIN), ['121000', '12101', '12101'])

  rememberPaymentAccount(ctx, 'CASH', idOf('12100'))
  rememberPaymentAccount(ctxOf(CLERK), 'CASH', idOf('121001'))
  rememberPaymentAccount(ctxOf(CLERK), 'TRANSFER', idOf('121005'))
  assert.deepEqual(proposed(ADMIN), ['12100', '121005', '12101'])
  assert.deepEqual(proposed(CLERK), ['121001', '121005', '12101'])

  toggleAccountActive(ctx, idOf('12100'), false)
  assert.deepEqual(proposed(ADMIN), ['121001', '121005', '12101'])
  db.run("UPDATE accounts SET category = 'CASH' WHERE code = '121005'")
  assert.deepEqual(proposed(CLERK), ['121001', '12101', '12101'])
})
