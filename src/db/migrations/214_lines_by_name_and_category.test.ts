import assert from 'node:assert/strict'
import { it } from 'node:test'
import { COMPANY, ctxOf } from '../../../tests/harness.ts'
import { seedDefaultAccounts } from '../../ledger/chart/template.ts'
import { getAccountMappings, updateAccountMapping } from '../../reports/mappings.ts'
import { db } from '../connections.ts'
import { v214 } from './214_lines_by_name_and_category.ts'

it('migration 214 determines statement lines again, except for those that a user has chosen', async () => {
  seedDefaultAccounts(COMPANY)
  const sections = async () =>
    (await getAccountMappings(COMPANY)).map(({ account_code, section }) => [account_code, section])
  const [first] = await getAccountMappings(COMPANY)
  updateAccountMapping(ctxOf(), first?.account_id ?? '', { section: 'INVENTORY' })
  const expected = await sections()
  db.run("UPDATE account_financial_mappings SET section = 'OTHER_CURRENT_ASSETS' WHERE is_chosen = 0")
  v214.up(db.getDatabase())
  assert.deepEqual(await sections(), expected)
})
