import assert from 'node:assert/strict'
import { it } from 'node:test'
import { COMPANY } from '../../../tests/company.ts'
import { ctxOf } from '../../../tests/users.ts'
import { getAccountByCode, getKnownAccount, insertAccount } from '../../ledger/chart/accounts.ts'
import { createAccount, updateAccount } from '../../ledger/chart/maintenance.ts'
import { seedDefaultAccounts } from '../../ledger/chart/template.ts'
import { db } from '../connections.ts'
import { v142 } from './142_codes_of_companies.ts'

const ctx = ctxOf()

it('migration 142 finds renamed accounts by their original code', () => {
  seedDefaultAccounts(COMPANY)
  const rename = (...codes: string[]) => {
    const id = getAccountByCode(COMPANY, codes[0] ?? '')?.id ?? ''
    for (const code of codes.slice(1)) updateAccount(ctx, id, { code })
  }
  rename('411000', '4001', '4002')
  // The first versions logged all fields of the form, and no old values.
  db.run(`UPDATE audit_logs SET old_values = NULL,
    new_values = json_object('code', '4002', 'name_ar', 'إيرادات', 'parentId', 'acc_nile_411')`)
  rename('311006', '5001')
  insertAccount(COMPANY, { code: '327800', name_ar: 'شحن', type: 'EXPENSE', category: null })
  rename('327800', '6002')
  createAccount(ctx, { code: '327900', name_ar: 'ضيافة', type: 'EXPENSE' })
  rename('327900', '6001')
  // Earlier versions did not fill `known_as`, and created important accounts again if their code was missing.
  db.run('UPDATE accounts SET known_as = NULL')
  insertAccount(COMPANY, {
    code: '311006',
    name_ar: 'تكلفة البضاعة المباعة',
    type: 'EXPENSE',
    category: null,
  })

  v142.up(db.getDatabase())
  const found = ['411000', '311006', '327800', '327900'].map((code) => getKnownAccount(COMPANY, code)?.code)
  assert.deepEqual(found, ['4002', '311006', '6002', undefined])
})
