import assert from 'node:assert/strict'
import { it } from 'node:test'
import { accepted, refused } from './api.ts'
import { bidi, bidiWithCodes, plainBidi } from './bidi.ts'
import { html } from './html.ts'
import { comparedText, highlight, matchRank, searchWords, toComparable } from './matching.ts'
import { a4Document, companyBlock, printedHeading, withBase } from './print.ts'
import { selectOptions } from './select.ts'
import { answerView } from './status.ts'

it('marks matches regardless of how Arabic letters are spelled', () => {
  const cases = [
    ['شركة الأمل للتجارة', 'الامل', 'شركة <mark>الأمل</mark> للتجارة'],
    ['مُحَمَّد علي', 'محمد', '<mark>مُحَمَّد</mark> علي'],
    ['مؤسسة الهدى', 'هدي موسسه', '<mark>مؤسسة</mark> ال<mark>هدى</mark>'],
    ['A<b> ab', 'AB', 'A&lt;b&gt; <mark>ab</mark>'],
    ['أبجد', '  ', 'أبجد'],
    ['هاتف 010 1234', '01012', 'هاتف <mark>010 12</mark>34'],
    ['زيت ١ لتر', '1لتر', 'زيت <mark>١ لتر</mark>'],
  ] as const
  for (const [text, query, expected] of cases)
    assert.equal(`${highlight(text, searchWords(query))}`, expected, query)
})

it('isolates numbers inside an Arabic sentence', () => {
  const cases = [
    ['الفترة مغلقة حتى 2026-09-30.', 'الفترة مغلقة حتى <bdi class="nowrap">2026-09-30</bdi>.'],
    ['الرصيد (-1,250.50) <ر.س>', 'الرصيد (<bdi class="nowrap">-1,250.50</bdi>) &lt;ر.س&gt;'],
    ['حساب (411xxx):', 'حساب (<bdi class="nowrap">411xxx</bdi>):'],
    ['الفاتورة INV-2026-00418', 'الفاتورة INV-2026-00418'],
    ['Closed on 2026-09-30', 'Closed on 2026-09-30'],
  ] as const
  for (const [sentence, expected] of cases) assert.equal(`${bidi(sentence)}`, expected)
  const withCodes = [
    ['فاتورة (PO-2026-0001)', 'فاتورة (<bdi class="nowrap">PO-2026-0001</bdi>)'],
    ['AB-12/45 (قطعة)', 'AB-12/45 (قطعة)'],
  ] as const
  for (const [text, expected] of withCodes) assert.equal(`${bidiWithCodes(text)}`, expected)
  // Plain text uses control characters instead, and only for numbers that would be reversed.
  const plain = [
    ['121000 - الخزينة (الرصيد: -EGP\u00a05.20)', '121000 - الخزينة (الرصيد: \u2066-EGP\u00a05.20\u2069)'],
    ['سنة-شهر-يوم — 2026-12-31', 'سنة-شهر-يوم — \u20662026-12-31\u2069'],
    ['كرتونة 12 × 1,000.50', 'كرتونة 12 × 1,000.50'],
  ] as const
  for (const [text, expected] of plain) assert.equal(plainBidi(plainBidi(text)), expected)
})

it('ranks the best match first and leaves out rows that lack a word', () => {
  const row = toComparable({ name: 'شركة  الأمل للتجارة', code: 'C-12', note: '050 123 4567' })
  const queries = ['c-12', 'C-1', 'شركه الامل', 'الامل للتجاره', 'تجارة 050123', '050 12', 'الامل غيرها']
  const ranks = queries.map((query) => matchRank(row, comparedText(query)))
  assert.deepEqual(ranks, [0, 1, 1, 2, 3, 3, null])
})

it('offers the stored value even if it is not in the list', () => {
  const rows = [
    { id: 'w1', name: 'الرئيسي' },
    { id: 2, name: 'الفرع' },
  ]
  const values = (markup: unknown) =>
    [...`${markup}`.matchAll(/value="(.*?)"( selected)?/g)].map(
      ([, value, selected]) => value + (selected ? '*' : ''),
    )

  assert.deepEqual(values(selectOptions(rows, { stored: 2 })), ['w1', '2*'])
  assert.deepEqual(values(selectOptions(rows, { stored: 'gone' })), ['gone*', 'w1', '2'])
  assert.deepEqual(values(selectOptions(null, { stored: 'w1' })), ['w1*'])
  assert.deepEqual(values(selectOptions(rows, { stored: null })), ['*', 'w1', '2'])
  assert.deepEqual(values(selectOptions(rows, { stored: 'w1', none: 'الكل' })), ['', 'w1*', '2'])
})

it('says "no records" only after a successful answer', () => {
  const draw = (rows: string[]) => html`<ul>${rows.map((row) => html`<li>${row}</li>`)}</ul>`
  const view = (answer: Parameters<typeof answerView<string[]>>[0]) =>
    `${answerView(answer, { empty: { title: 'لا توجد فواتير' }, retry: html`data-retry` }, draw)}`

  assert.equal(view(accepted(['أ'])), '<ul><li>أ</li></ul>')
  assert.match(view(accepted([])), /data-state="empty"[\s\S]*لا توجد فواتير/)
  const settings = {
    empty: { title: 'لا نتائج' },
    rows: ({ items }: { items: string[] }) => items,
    retry: html``,
  }
  assert.match(`${answerView(accepted({ items: [] }), settings, () => html`صفحة`)}`, /لا نتائج/)
  const failures = [
    [refused('لا تملك الصلاحية.', 'FORBIDDEN', 403), 'refused'],
    [refused('خطأ داخلي.', '', 500), 'failed'],
    [refused('رد غير مفهوم.', 'NO_JSON', 200), 'failed'],
    [refused('لا اتصال.', 'NO_ANSWER'), 'failed'],
  ] as const
  for (const [answer, state] of failures) {
    const card = view(answer)
    assert.match(card, new RegExp(`data-state="${state}"[\\s\\S]*${answer.message}[\\s\\S]*data-retry`))
    assert.doesNotMatch(card, /لا توجد فواتير/)
  }
})

it('adds a base address to printed documents with root-relative references', () => {
  const based = (body: string) => withBase(`<html><HEAD lang="ar"></head>${body}`, 'http://host:3000')
  assert.match(based('<img src="/logo.png">'), /<HEAD lang="ar"><base href="http:\/\/host:3000\/">/)
  for (const body of ['<img src="//cdn/logo.png">', '<base href="/x/"><img src="/logo.png">', '<p>/a</p>'])
    assert.doesNotMatch(based(body), /host:3000/)
  assert.equal(withBase('<head><img src="/a">', 'null'), '<head><img src="/a">')
})

it('prints the known details of the company and leaves out the others', () => {
  const linesOf = (company: Parameters<typeof companyBlock>[0]) =>
    `${companyBlock(company)}`
      .replace(/<[^>]*>/g, '')
      .split('\n')
      .map((line) => line.trim())
      .filter(Boolean)

  assert.deepEqual(linesOf(null), ['VUVIDAZUR AZE'])
  assert.deepEqual(linesOf({ name: 'الأمل', tax_number: '300', cr_number: '10', email: 'a@b.c' }), [
    'الأمل',
    'الرقم الضريبي (VAT): 300',
    'السجل التجاري (C.R): 10',
    'بريد: a@b.c',
  ])
  assert.match(
    a4Document({ title: '<تقرير>', landscape: true, body: html`` }),
    /<title>&lt;تقرير&gt;[\s\S]*A4 landscape/,
  )
  const title = 'كشف "الأمل" </style>'
  // The title is repeated in the margin of further sheets, as a CSS string.
  assert.match(
    a4Document({ title, body: html`` }),
    /@top-right { content: "كشف \\22 الأمل\\22 {2}\\3c \\2f style\\3e "; /,
  )
})

it('keeps the English name in a printed heading on one line', () => {
  assert.equal(
    `${printedHeading('كشف 2026-03-15 (Account Activity)')}`,
    '<h1>كشف <bdi class="nowrap">2026-03-15</bdi> <bdi class="nowrap">(Account Activity)</bdi></h1>',
  )
})
