import assert from 'node:assert/strict'
import { it } from 'node:test'
import { comparedText, takenRow, toComparable } from './matching.ts'

/** Typed text, listed articles (name | code), and what the Enter key takes: the first one, and the only one. */
const ARTICLES: [typed: string, rows: string[], first: string | null, only: string | null][] = [
  ['sams', ['Samsung A15 | 7'], 'Samsung A15', 'Samsung A15'],
  ['شاي', ['شاي أخضر | 1', 'شاي أسود | 2'], 'شاي أخضر', null],
  ['شاي اسود', ['شاي أسود ناعم | 1', 'شاي أسود | 2'], 'شاي أسود', 'شاي أسود'],
  // Two articles have this name or code.
  ['شاي أخضر', ['شاي أخضر | 1', 'شاي أخضر | 3'], null, null],
  ['62299', ['صابون | 62299', 'أرز | 62299'], null, null],
  ['شاي 1كيلو', ['شاي أخضر 1 كيلو | 1', 'شاي 1 كيلو | 2'], 'شاي 1 كيلو', 'شاي 1 كيلو'],
  ['شاي 1 كيلو', ['شاي أخضر 1كيلو | 1', 'شاي 1كيلو | 2'], 'شاي 1كيلو', 'شاي 1كيلو'],
  // Sizes and numbers
  ['قميص أسود L', ['قميص نور أسود XXL | 1', 'قميص نور أسود L | 2'], 'قميص نور أسود L', 'قميص نور أسود L'],
  ['قميص أسود L', ['قميص أسود XXL | 1'], null, null],
  ['قميص XL', ['قميص 2XL | 1'], null, null],
  ['حذاء 4', ['حذاء 42 | 1'], null, null],
  ['عصير 1', ['عصير 1.5 لتر | 1'], null, null],
  ['a05', ['Samsung A05s | 1', 'Samsung A05 | 2'], 'Samsung A05', 'Samsung A05'],
  ['iphone 15', ['iPhone 15 128GB | 1', 'iPhone 15 256GB | 2'], 'iPhone 15 128GB', null],
  ['panadol 500', ['Panadol 500mg | 1'], 'Panadol 500mg', 'Panadol 500mg'],
  ['زيت 1 لتر', ['زيت ذرة ١لتر | 1'], 'زيت ذرة ١لتر', 'زيت ذرة ١لتر'],
  // Codes
  ['ab-7', ['غطاء | AB-70', 'إطار | AB-7'], 'إطار', 'إطار'],
  ['AB-7', ['غطاء | AB-70'], null, null],
  ['6 2299', ['صابون | 62299'], 'صابون', 'صابون'],
  ['622', ['صابون | 62299'], null, null],
  ['044650k240', ['فحمات | 04465-0K240'], 'فحمات', 'فحمات'],
  ['CVR-1-12', ['جراب | CVR-11-2'], null, null],
  ['CVR 1 12', ['جراب | CVR 11 2'], null, null],
]

it('the Enter key takes an article by its whole code or name, else the first or only one with the typed size', () => {
  for (const [typed, rows, ...expected] of ARTICLES) {
    const named = rows.map((row) => row.split(' | ')).map(([name = '', code]) => ({ name, code }))
    const taken = [true, false].map((takesFirst) => {
      const { position } = takenRow(named.map(toComparable), comparedText(typed), { takesFirst })
      return named[position]?.name ?? null
    })
    assert.deepEqual(taken, expected, typed)
  }
})

it('a number alone takes no article where it can be the quantity of the one before, except by its whole code', () => {
  const rows = [toComparable({ name: 'طاسة مقاس 24', code: '7' })]
  const taken = (typed: string, mayBeQuantity: boolean) => takenRow(rows, typed, { mayBeQuantity }).position
  assert.deepEqual([taken('24', true), taken('7', true), taken('24', false)], [-1, 0, 0])
})

it('the end of a telephone number is enough for the Enter key, but a scanner takes whole codes only', () => {
  const rows = [toComparable({ name: 'شركة النور', numbers: ['010 123 4567'] })]
  const taken = ['4567', '0101234567'].map((typed) => takenRow(rows, typed, { takesPartOfCode: true }))
  assert.deepEqual(taken, [
    { position: 0, by: 'words' },
    { position: 0, by: 'code' },
  ])
})
