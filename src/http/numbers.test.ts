import assert from 'node:assert/strict'
import { it } from 'node:test'
import '../../tests/company.ts'
import { assertValidNumber } from './numbers.ts'

it('a number sent as text is accepted if it is valid, and otherwise refused with the name of its field', () => {
  const refusal = (body: Record<string, unknown>) => {
    try {
      for (const [field, value] of Object.entries(body)) assertValidNumber(field, value)
    } catch (error) {
      return (error as Error).message
    }
    return undefined
  }
  const taken = {
    basic_salary: '12,500.50',
    cost_price: ' ١٢٫٥ ',
    breakMinutes: '',
    tax_rate: 14,
    amount: null,
  }
  assert.equal(refusal(taken), undefined)
  assert.equal(refusal({ basic_salary: '12,5' }), 'قيمة الحقل (الراتب الأساسي) غير صحيحة: 12,5')
  for (const [field, value] of [
    ['costPrice', '12,5'],
    ['break_minutes', '30 دقيقة'],
    ['openingQuantity', 'عشرة'],
  ] as const)
    assert.match(refusal({ [field]: value }) ?? '', / غير صحيحة: /, field)
  // These names end like those of numeric columns, but hold texts.
  const texts = {
    support_hours: '9-5',
    normal_balance: 'DEBIT',
    working_days: '["SUN"]',
    notes: '12,5',
    code: '12,5',
    // A very long name, which would require a lookup for each of its words.
    ['_'.repeat(1_000_000)]: '12,5',
  }
  assert.equal(refusal(texts), undefined)
})
