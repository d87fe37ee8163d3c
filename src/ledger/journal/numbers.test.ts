import assert from 'node:assert/strict'
import { describe, it } from 'node:test'
import { COMPANY, OTHER_COMPANY } from '../../../tests/harness.ts'
import { db } from '../../db/connections.ts'
import { generateNextJournalEntryNumber, generatePrefixedEntryNumber } from './numbers.ts'
import { insertEntry } from './writer.ts'

const entry = { date: '2025-03-15', description: '', reference_type: 'MANUAL', created_by: null }

function nextAfter(numbers: readonly string[], next: () => string): string {
  db.run('DELETE FROM journal_entries')
  insertEntry({ ...entry, company_id: OTHER_COMPANY, entry_number: 'JE-00900' }, [])
  for (const entry_number of numbers) insertEntry({ ...entry, company_id: COMPANY, entry_number }, [])
  return next()
}

describe('the next number', () => {
  for (const [type, date, numbers, next] of [
    ['MANUAL', '2025-03-15', [], 'JE-00001'],
    ['MANUAL', '2025-03-15', ['JE-00001', 'JE-00002', 'JE-00003', 'JE-WD-00004', 'JE-WD-00005'], 'JE-00006'],
    ['MANUAL', '2025-03-15', ['JE-PURCH-PO-1', 'JE-SR-1', 'JE-EXP-0001'], 'JE-00004'],
    [
      'MANUAL',
      '2025-03-15',
      ['JE-SALES-INV-1', 'JE-REC-1', 'JE-PAYROLL-1', 'JE-PO-1', 'OP-2025-0001'],
      'JE-00001',
    ],
    ['PAYROLL_RUN', '2025-03-15', ['JE-00040'], 'JE-00041'],
    ['MANUAL', '2025-03-15', ['je-00012'], 'JE-00013'],
    ['MANUAL', '2025-03-15', ['JE-99999'], 'JE-100000'],
    ['OPENING', '2026-01-01', ['OP-2025-0007'], 'OP-2026-0001'],
    ['ADJUSTMENT', '2025-12-31', ['ADJ-2025-0009', 'ADJ-2025-12', 'ADJ-2025-A'], 'ADJ-2025-0013'],
  ] as const) {
    it(`of ${type} is ${next} after ${numbers.join(', ') || 'nothing'}`, () => {
      const number = nextAfter(numbers, () => generateNextJournalEntryNumber(COMPANY, type, date))
      assert.equal(number, next)
    })
  }

  it('of a series that counts all entries is free', () => {
    const next = () => generatePrefixedEntryNumber(COMPANY, 'JE-WD-')
    assert.equal(nextAfter(['JE-SALES-1', 'OP-2025-0001'], next), 'JE-WD-00003')
    assert.equal(nextAfter(['JE-WD-00002'], next), 'JE-WD-00003')
  })
})
