/*
 * Gives three accounts the same mapping, runs migration 92 twice and checks which mappings it
 * marks as chosen. Each of the two signs of a choice, a later update time and an entry in the
 * audit log, appears alone on one account, and the third account has neither.
 */
import assert from 'node:assert/strict'
import { it } from 'node:test'
import { COMPANY } from '../../../tests/company.ts'
import { db } from '../connections.ts'
import { insertRow } from '../rows.ts'
import { v92 } from './092_chosen_lines_of_statements.ts'

it('migration 92 marks only the mappings that a user has chosen', () => {
  const place = (id: string, more = {}) => {
    insertRow('accounts', { id, company_id: COMPANY, code: id, name_ar: id, type: 'ASSET' })
    insertRow('account_financial_mappings', {
      id: `map_${id}`,
      company_id: COMPANY,
      account_id: id,
      statement: 'BALANCE_SHEET',
      section: 'INVENTORY',
      line_item: 'بند',
      created_at: '2026-01-01 08:00:00',
      updated_at: '2026-01-01 08:00:00',
      ...more,
    })
  }
  place('found')
  place('changed', { updated_at: '2026-02-01 08:00:00' })
  // Its two timestamps are equal, so only the audit row below can reveal the choice.
  place('noted')
  const act = {
    action: 'UPDATE_ACCOUNT_MAPPING',
    module: 'ACCOUNTING',
    entity_type: 'Account',
    entity_id: 'noted',
  }
  insertRow('audit_logs', { id: 'log', company_id: COMPANY, ...act })

  // The second run must change nothing.
  for (const _ of [1, 2]) v92.up(db.getDatabase())
  // The space at the end belongs to the value: the type and the parent are joined by a space, and
  // these accounts have no parent.
  const chosen = { is_chosen: 1, placed_as: 'ASSET ' }
  assert.deepEqual(
    db.all('SELECT account_id, is_chosen, placed_as FROM account_financial_mappings ORDER BY account_id'),
    [
      { account_id: 'changed', ...chosen },
      { account_id: 'found', is_chosen: 0, placed_as: null },
      { account_id: 'noted', ...chosen },
    ],
  )
})
