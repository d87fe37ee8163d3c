import assert from 'node:assert/strict'
import { it } from 'node:test'
import { roleLabel } from './roles.ts'

it('gives the Arabic and the English name of a role', () => {
  for (const [id, name, ar, en] of [
    ['role_warehouse', 'المستودعات (Warehouse)', 'مسؤول المستودع', 'Warehouse'],
    ['role_cust_1', 'مراقب جودة (Quality)', 'مراقب جودة', 'Quality'],
    ['role_cust_2', 'مراقب جودة', 'مراقب جودة', 'مراقب جودة'],
    ['role_cust_3', '(Quality)', '(Quality)', '(Quality)'],
    ['role_cust_4', 'مراقب (أ) ليلي', 'مراقب (أ) ليلي', 'مراقب (أ) ليلي'],
  ] as const)
    assert.deepEqual(roleLabel({ id, name }), { ar, en })
})
