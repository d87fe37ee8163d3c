import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  escapeHtml,
  isMailAddress,
  keepLatinNames,
  normalizeArabic,
  normalizeLogin,
  safeFileName,
  textOf,
  unescapeHtml,
} from './text.ts'

test('escapes markup characters, and empties only missing values', () => {
  assert.equal(
    escapeHtml(`<a href="x" title='y'>&amp;</a>`),
    '&lt;a href=&quot;x&quot; title=&#39;y&#39;&gt;&amp;amp;&lt;/a&gt;',
  )
  for (const text of [`<a title='"'>&amp;</a>`, '&lt;']) assert.equal(unescapeHtml(escapeHtml(text)), text)
  assert.deepEqual([null, undefined, '', 0, false].map(escapeHtml), ['', '', '', '0', 'false'])
})

test('normalizes different spellings of an Arabic word to the same text', () => {
  for (const [written, compared] of [
    ['إدارة', 'اداره'],
    ['  أحمد آل مصطفى ', 'احمد ال مصطفي'],
    ['مُحَمَّدٌ', 'محمد'],
    ['فاتورة ٠٠٠٦', 'فاتوره 0006'],
    ['مؤسسة Nile لؤلؤ ٱلهيئة', 'موسسه nile لولو الهييه'],
    ['شـــركة ۰۱۹', 'شركه 019'],
    ['\u200F\u2067 شركة\u2069 ', 'شركه'],
    [' محمد \u00A0 \nعلي\t', 'محمد علي'],
    ['هاتف ٠١٠ 1234\u00A05678', 'هاتف 01012345678'],
    ['زيت ١ لتر كرتونة 12', 'زيت 1لتر كرتونه 12'],
    [null, ''],
    [0, '0'],
  ])
    assert.equal(normalizeArabic(written), compared)
})

test('keeps the order of Latin names in Arabic texts, but leaves sentences, codes and amounts alone', () => {
  for (const marked of [
    '|Cairo Stationery Co.|',
    '|Delta Trading (Egypt)|',
    '|7-Eleven|',
    '|7-Eleven - فرع 19',
    'محلات |7-Eleven (فرع 3)',
    'شركة Nile Co.|',
    'شركة Nile S.A.E.| (القاهرة)',
    'البيانات محفوظة في SQLite.',
    'HP حبر (القاهرة)',
    'INV-2026-0016',
    '182.28 EGP',
  ]) {
    const expected = marked.replaceAll('|', '\u200E')
    const text = marked.replaceAll('|', '')
    assert.equal(keepLatinNames(text), expected)
    assert.equal(keepLatinNames(expected), expected)
  }
})

test('turns request fields into trimmed texts', () => {
  assert.deepEqual(
    [' a b ', '\u202A+20 10\u202C ', 12.5, 0, null, undefined, true, ['a'], { a: 1 }, Number.NaN].map(textOf),
    ['a b', '+20 10', '12.5', '0', ...Array(6).fill('')],
  )
  assert.equal(normalizeLogin('  Admin@Example.COM '), 'admin@example.com')
})

test('replaces forbidden characters in file names and limits their length', () => {
  assert.equal(safeFileName('a/b\\c?d%e*f:g|h"i<j>k فاتورة.xlsx'), 'a_b_c_d_e_f_g_h_i_j_k فاتورة.xlsx')
  const longest = `كشف_حساب_${safeFileName('شركة '.repeat(60))}_${Date.now()}.pdf`
  assert.ok(Buffer.byteLength(longest) <= 255, longest)
})

test('accepts the mail addresses that browsers accept for signing in', () => {
  for (const address of ['info@nour.com', "o'neil+erp@mail.nour-trading.co.uk", 'a@xn--mgbh0fb.com'])
    assert.ok(isMailAddress(address), address)
  for (const text of [
    'info@nour.com,',
    'info@nour_trading.com',
    'info@nour',
    'info@-nour.com',
    'in fo@nour.com',
    'شركة@nour.com',
    'info@nour..com',
    `${'a'.repeat(250)}@b.com`,
  ])
    assert.ok(!isMailAddress(text), text)
})
