import assert from 'node:assert/strict'
import { test } from 'node:test'
import { strFromU8, unzipSync } from 'fflate'
import type { ColumnDescriptor } from './columns.ts'
import { colLetter } from './export.ts'
import { type FieldType, type SortDirection, sortList } from './order.ts'
import { listDocument } from './report.ts'
import { filterList, type SearchFields, type SearchMode } from './search.ts'
import { tableWorkbook } from './tableWorkbook.ts'

test('sorts each type of column in its own order, with empty values last in both directions', () => {
  const sorted = (values: readonly unknown[], dir: SortDirection, type?: FieldType) =>
    sortList(
      values.map((value) => ({ value })),
      'value',
      dir,
      type && { value: type },
    ).map(({ value }) => value)

  for (const [type, ascending] of [
    [undefined, [3, 5, '', null]],
    [undefined, ['9', '10', '100']],
    [undefined, ['INV-9', 'INV-10']],
    [undefined, ['2025-12-31', '2026-01-05 10:00:00']],
    [undefined, ['أحمد', 'باسم', 'زينب']],
    [undefined, [false, true]],
    ['number', ['(300)', 'EGP 1,250.50', '2000', 'غير محدد', ' ']],
    ['date', ['قريبًا', '2026-01-05', '2026-01-05 00:00:01']],
  ] as const) {
    const misfits = ascending.filter((value) => value === '' || value === null || value === ' ')
    const last = type === 'number' ? ['غير محدد', ...misfits] : misfits
    const filled = ascending.filter((value) => !(last as unknown[]).includes(value))
    assert.deepEqual(sorted([...filled.toReversed(), ...last], 'asc', type), ascending)
    assert.deepEqual(sorted([...filled, ...last], 'desc', type), [...filled.toReversed(), ...last])
  }
})

test('keeps the order of equal rows, and sorts mixed columns the same way each time', () => {
  const rows = ['ب', 'أ', 'ب', 'أ'].map((name, id) => ({ name, id }))
  const ids = (dir: SortDirection) => sortList(rows, 'name', dir).map(({ id }) => id)
  assert.deepEqual(
    [ids('asc'), ids('desc')],
    [
      [1, 3, 0, 2],
      [0, 2, 1, 3],
    ],
  )

  const mixed = ['2026-01-05', 10, 'س', '9', true].map((value) => ({ value }))
  assert.deepEqual(sortList(mixed, 'value', 'asc'), sortList(mixed.toReversed(), 'value', 'asc'))
})

test('finds words in the chosen fields regardless of their spelling', () => {
  const rows = [
    { name: 'أحمد على', code: 'INV-0001' },
    { name: 'مدرسة النور', code: 1101 },
    { name: null, code: undefined },
  ]
  const found = (text: string, mode: SearchMode = 'all', fields?: SearchFields) =>
    filterList(rows, { text, mode }, fields).map((row) => rows.indexOf(row))

  for (const [text, mode, expected] of [
    [' احمد ', 'all', [0]],
    ['إحمد علي', 'all', [0]],
    ['مَدْرَسه', 'name', [1]],
    ['inv', 'code', [0]],
    ['110', 'all', [1]],
    ['inv', 'name', []],
    ['احمد', 'code', []],
    ['  ', 'all', [0, 1, 2]],
    ['ًٌ', 'all', [0, 1]],
  ] as const)
    assert.deepEqual(found(text, mode), expected, text)
  assert.deepEqual(found('احمد', 'name', { nameFields: ['title'] }), [])
  assert.deepEqual(found('inv', 'all', { nameFields: ['title'] }), [0])
})

interface Sale {
  customer: string | null
  quantity: number
  total: string | number
}
const SALES: Sale[] = [
  { customer: 'بقالة <أبو فهد>', quantity: 0, total: '1234.5' },
  { customer: null, quantity: 2, total: 'بدون' },
]
const COLUMNS: ColumnDescriptor<Sale>[] = [
  { key: 'customer', label: 'العميل' },
  { key: 'quantity', label: 'الكمية', type: 'number', total: true, formatTotal: (sum) => `${sum} قطعة` },
  {
    key: 'shown',
    label: 'الإجمالي',
    type: 'currency',
    numFmt: '#,##0.00',
    total: true,
    getValue: () => 'EGP',
    getRawValue: ({ total }) => total,
  },
]
Object.assign(globalThis, { companySettings: { number_decimal_places: 3 } })

test('numbers printed rows and sums stored values instead of displayed ones', () => {
  const rowsOf = (data: Sale[]) =>
    [...listDocument({ title: 'المبيعات', columns: COLUMNS, data }).matchAll(/<tr>(.*?)<\/tr>/gs)].map(
      ([, row]) =>
        [...(row ?? '').matchAll(/<t[dh].*?>(.*?)<\/t/gs)].map(([, cell]) =>
          cell?.replace(/<\/?bdi.*?>/g, ''),
        ),
    )
  assert.deepEqual(rowsOf(SALES), [
    ['#', 'العميل', 'الكمية', 'الإجمالي'],
    ['1', 'بقالة &lt;أبو فهد&gt;', '0', 'EGP'],
    ['2', '-', '2', 'EGP'],
    ['الإجمالي', '', '2 قطعة', '1,234.500'],
  ])
  assert.deepEqual(rowsOf([]).slice(1), [['لا توجد بيانات مسجلة في هذا التقرير']])
})

test('exports numbers in the company’s format below a title across all columns', async () => {
  const partsOf = async (data: Sale[], sheetName?: string) => {
    const workbook = await tableWorkbook({ title: 'المبيعات', sheetName, columns: COLUMNS, data })
    const files = unzipSync(new Uint8Array(await workbook.arrayBuffer()))
    return (name: string) => strFromU8(files[name] ?? new Uint8Array())
  }
  const weighed = SALES.map((sale) => ({ ...sale, quantity: sale.quantity * 1.03125 }))
  const part = await partsOf(weighed, 'مبيعات 2026/09: [الفرع الرئيسي وكل المعارض]')
  const sheet = part('xl/worksheets/sheet1.xml')
  const cells = [...sheet.matchAll(/<c r="([BC][678])"[^>]*><v>([\d.]+)<\/v>/g)].map(
    ([, at, value]) => `${at} ${value}`,
  )
  assert.deepEqual(cells, ['B6 0', 'C6 1234.5', 'B7 2.0625', 'C7 0', 'B8 2.0625', 'C8 1234.5'])
  assert.match(sheet, /rightToLeft="1"/)
  assert.match(sheet, /<mergeCell ref="A3:C3"\/>/)
  assert.match(part('xl/styles.xml'), /formatCode="#,##0.000"/)
  assert.match(part('docProps/core.xml'), /<dc:creator>VUVIDAZUR AZE</)
  const [, name = ''] = /<sheet [^>]*name="(.*?)"/.exec(part('xl/workbook.xml')) ?? []
  assert.match(name, /^مبيعات 2026 09 {3}الفرع/)
  assert.ok(name.length <= 31)

  const empty = (await partsOf([]))('xl/worksheets/sheet1.xml')
  assert.doesNotMatch(empty, /<row r="6"/)
})

test('names columns as spreadsheets do', () => {
  assert.deepEqual([1, 26, 27, 52, 53, 702, 703].map(colLetter), ['A', 'Z', 'AA', 'AZ', 'BA', 'ZZ', 'AAA'])
})
