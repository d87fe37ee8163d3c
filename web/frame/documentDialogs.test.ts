import assert from 'node:assert/strict'
import { it } from 'node:test'
import { documentKinds } from '../../src/ledger/documentKinds.ts'
import '../../tests/documentKinds.ts'
import { findDocumentDialog } from './documentDialogs.ts'

/** Documents that no dialog shows. Expenses are cancelled in the dialog of their entry, and pay has no screens. */
const WITHOUT_DIALOG = ['expenses', 'payroll_runs', 'payroll_records', 'employee_advances']

it('every kind of document can be opened from its journal entries', () => {
  const missing = documentKinds().flatMap(({ table, entries = [] }) =>
    table && !WITHOUT_DIALOG.includes(table) ? entries.filter((type) => !findDocumentDialog(type)) : [],
  )
  assert.deepEqual(missing, [])
})
