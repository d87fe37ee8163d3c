import assert from 'node:assert/strict'
import { it } from 'node:test'
import { addEntry } from '../../../tests/fiscal.ts'
import { db } from '../connections.ts'
import { v182 } from './182_entries_that_repeat_a_year.ts'

it('migration 182 marks entries for goods of an earlier year by their notes', () => {
  const marks = {
    'بضاعة باقية من السنة السابقة': 1,
    'بضاعة لم تكن باقية من السنة السابقة': 0,
    'بضاعة أول المدة': null,
  }
  for (const notes of Object.keys(marks))
    addEntry('2026-01-01', { reference_type: 'WAREHOUSE_DOCUMENT', notes })
  v182.up(db.getDatabase())
  const entries = db.all<{ notes: string; mark: number | null }>(
    'SELECT notes, repeats_earlier_year AS mark FROM journal_entries WHERE notes IS NOT NULL',
  )
  assert.deepEqual(Object.fromEntries(entries.map(({ notes, mark }) => [notes, mark])), marks)
})
