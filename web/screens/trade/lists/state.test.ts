import assert from 'node:assert/strict'
import { it } from 'node:test'
import { POSTED_INVOICE, UNPAID_INVOICE } from '../../../../core/invoiceStates.ts'
import { invoiceState } from './state.ts'

it('shows a partly paid invoice as partly paid under each status that stored files use', () => {
  const shown = (status: string, paid_amount = 40) =>
    invoiceState({ status, paid_amount, total_amount: 100, remaining_amount: 100 - paid_amount })
  for (const status of UNPAID_INVOICE) {
    assert.equal(shown(status), 'PARTIAL', status)
    assert.equal(shown(status, 0), 'DUE', status)
  }
  for (const status of POSTED_INVOICE) assert.equal(shown(status, 100), 'PAID', status)
  assert.deepEqual(
    ['DRAFT', 'VOID', 'CANCELLED'].map((status) => shown(status)),
    ['DRAFT', 'VOID', 'VOID'],
  )
})

it('shows a fully returned invoice as returned, not as paid', () => {
  const shown = (paid_amount: number, remaining_amount: number, status = 'POSTED') =>
    invoiceState({ status, paid_amount, total_amount: 100, remaining_amount })
  assert.deepEqual(
    [shown(0, 0), shown(60, 0, 'PAID'), shown(0, 60), shown(60, 0), shown(100, 0)],
    ['RETURNED', 'PAID', 'DUE', 'PAID', 'PAID'],
  )
})
