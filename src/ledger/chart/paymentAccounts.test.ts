import assert from 'node:assert/strict'
import { it } from 'node:test'
import { ADMIN, COMPANY, ctxOf } from '../../../tests/harness.ts'
import { createFiscalYear } from '../fiscal/years.ts'
import { createJournalEntry } from '../journal/entries.ts'
import { reverseJournalEntry } from '../journal/posting.ts'
import { getAccountByCode } from './accounts.ts'
import { createAccount, toggleAccountActive, updateAccount } from './maintenance.ts'
import { choosePaymentAccount, offeredPaymentAccounts } from './paymentAccounts.ts'
import { seedDefaultAccounts } from './template.ts'

const ctx = ctxOf(ADMIN)
const idOf = (code: string) => getAccountByCode(COMPANY, code)?.id ?? ''

/** The codes of the accounts that are proposed for cash, transfers and cheques. */
const proposed = () =>
  ['CASH', 'BANK', 'CHEQUE'].map((method) => {
    const { id, code } = choosePaymentAccount(COMPANY, method)
    const offered = offeredPaymentAccounts(COMPANY).filter(({ proposed_for }) =>
      proposed_for.includes(method),
    )
    assert.deepEqual(
      offered.map((account) => account.id),
      [id],
    )
    return code
  })

it('proposes the main cash box or bank account, or the first own one in use if the main one is not', () => {
  seedDefaultAccounts(COMPANY)
  createFiscalYear(ctx, { name: '2026', start_date: '2026-01-01', end_date: '2026-12-31' })
  const add = (code: string, name_ar: string, category: string) =>
    createAccount(ctx, { code, name_ar, category, type: 'ASSET', parent_id: idOf('121') })
  add('12100', 'درج فرع الهرم', 'CASH')
  add('12102', 'فودافون كاش', '')
  add('12101', 'CIB', 'BANK')
  assert.deepEqual(proposed(), ['121000', '121004', '121004'])
  const recode = (code: string, from: string) => updateAccount(ctx, idOf(from), { code })
  recode('9', '121000')
  assert.deepEqual(proposed(), ['9', '121004', '121004'])
  recode('121000', '9')

  const receive = (code: string) =>
    createJournalEntry(ctx, {
      date: '2026-01-01',
      description: 'رصيد',
      status: 'POSTED',
      lines: [
        { account_id: idOf(code), debit: 100 },
        { account_id: idOf('211000'), credit: 100 },
      ],
    })
  for (const code of ['12100', '12101', '12102']) receive(code)
  // A mistake that was undone is no use of the main account.
  reverseJournalEntry(ctx, receive('121004').id)
  assert.deepEqual(proposed(), ['12100', '12101', '12101'])
  receive('121000')
  add('12103', 'بنك مصر', 'BANK')
  receive('12103')
  assert.deepEqual(proposed(), ['121000', '12101', '12101'])

  // Without a bank account, any account is proposed.
  for (const code of ['121004', '121005', '121006', '12101', '12103'])
    toggleAccountActive(ctx, idOf(code), false)
  assert.deepEqual(proposed(), ['121000', '12100', '12100'])
})
