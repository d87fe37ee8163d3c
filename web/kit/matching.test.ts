import assert from 'node:assert/strict'
import { it } from 'node:test'
import { comparedText, takenRow, toComparable } from './matching.ts'

/** Typed text, listed rows (name | code), and what the Enter key takes: by the first row, and by the only one. */
const ARTICLES: [typed: string, rows: string[], first: string | null, only: string | null][] = [
  ['sams', ['Samsung A15 | 7'], 'Samsung A15', 'Samsung A15'],
  ['a15', ['Samsung A15 | 7', 'جراب A15 | 8'], 'Samsung A15', null],
  ['شاي', ['شاي أخضر | 1', 'شاي أسود | 2'], 'شاي أخضر', null],
  ['شاي اسود', ['شاي أسود ناعم | 1', 'شاي أسود | 2'], 'شاي أسود', 'شاي أسود'],
  // Two articles have the same name.
  ['شاي', ['شاي أخضر | 1', 'شاي أسود | 2', 'شاي أخضر | 3'], null, null],
  ['شاي أخضر', ['شاي أخضر | 1', 'شاي أخضر | 3'], null, null],
  // Sizes and numbers
  ['قميص أسود L', ['قميص نور أسود XXL | 1', 'قميص نور أسود L | 2'], 'قميص نور أسود L', 'قميص نور أسود L'],
  ['قميص أسود L', ['قميص أسود XXL | 1'], null, null],
  ['حذاء 4', ['حذاء 42 | 1'], null, null],
  ['قميص XL', ['قميص 2XL | 1'], null, null],
  ['عصير 1', ['عصير 1.5 لتر | 1'], null, null],
  ['panadol 500', ['Panadol 500mg | 1'], 'Panadol 500mg', 'Panadol 500mg'],
  ['زيت 1 لتر', ['زيت ذرة ١لتر | 1'], 'زيت ذرة ١لتر', 'زيت ذرة ١لتر'],
  // Codes
  ['ab-7', ['غطاء | AB-70', 'إطار | AB-7'], 'إطار', 'إطار'],
  ['6 2299', ['صابون | 62299'], 'صابون', 'صابون'],
  ['AB-7', ['غطاء | AB-70'], null, null],
  ['AB', ['غطاء | AB-70'], null, null],
  ['CVR-1-12', ['جراب | CVR-11-2'], null, null],
  ['CVR 1 12', ['CVR 11 2 | CVR 11 2'], null, null],
  ['500', ['صابون | 5001', 'أرز 500 جم | 2'], null, null],
]

it('the Enter key takes an article by its whole code or name, else the first or only one with the typed size', () => {
  const take = (typed: string, rows: string[], takesFirst: boolean, needsWholeCode = true) => {
    const named = rows.map((row) => row.split(' | ')).map(([name = '', code]) => ({ name, code }))
    const rule = { takesFirst, needsWholeCode }
    return named[takenRow(named.map(toComparable), comparedText(typed), rule).position]?.name ?? null
  }
  for (const [typed, rows, first, only] of ARTICLES)
    assert.deepEqual([take(typed, rows, true), take(typed, rows, false)], [first, only], typed)
  // The end of a telephone number is enough for a customer.
  assert.equal(take('4567', ['شركة النور | 010 123 4567'], false, false), 'شركة النور')
})
