import assert from 'node:assert/strict'
import { it } from 'node:test'
import type { EntryWithLines } from '../../../../src/ledger/journal/queries.ts'
import { voucher } from './printing.ts'

it('escapes texts on a voucher, and marks only equal totals as balanced', () => {
  const entry = {
    entry_number: 'JE-00001',
    date: '2026-09-20',
    description: 'عمولة <b>10%</b>',
    status: 'DRAFT',
    reference_type: 'REVERSAL',
    total_debit: 100,
    total_credit: 100,
    lines: [{ account_code: '327000', account_name: 'عمولات', debit: 100, credit: 0 }],
  } as unknown as EntryWithLines
  const page = voucher(entry)
  for (const text of ['عمولة &lt;b&gt;10%&lt;/b&gt;', 'قيد عكسي', 'مسودة غير مرحلة', '✓ متطابق تماماً'])
    assert.ok(page.includes(text), text)
  assert.ok(!voucher({ ...entry, total_credit: 99 }).includes('متطابق'))
  // Older versions stored sums with floating-point errors.
  assert.ok(voucher({ ...entry, total_debit: 0.1 + 0.2, total_credit: 0.3 }).includes('متطابق'))
})
