import type { Cell, CellObject } from 'write-excel-file/universal'
import { leadingNumber, round } from '../../core/numbers.ts'
import { type ColumnDescriptor, columnTotal, hasTotals, shownValue } from './columns.ts'
import { issuerName, signedInCompany, userName } from './company.ts'
import { getExcelNumFmt, roundAmount } from './currency.ts'
import { formatDateTime } from './time.ts'
import { widthOf, workbookOf } from './workbook.ts'

export interface ExportedTable<Row extends object> {
  /** Without extension. */
  filename?: string
  sheetName?: string
  title: string
  subtitle?: string
  columns: readonly ColumnDescriptor<Row>[]
  data?: readonly Row[] | null
}

const DARK = '#0F172A'
const SLATE = '#334155'
const GREY = '#64748B'
const LIGHT = '#CBD5E1'
const FRAMED = { alignVertical: 'center', borderStyle: 'thin', borderColor: LIGHT } as const
const STYLES = {
  company: { height: 24, fontSize: 14, fontWeight: 'bold', textColor: DARK },
  title: { height: 20, fontSize: 12, fontWeight: 'bold', textColor: SLATE },
  info: { height: 16, fontSize: 9, fontStyle: 'italic', textColor: GREY },
  heading: {
    ...FRAMED,
    height: 26,
    fontSize: 11,
    fontWeight: 'bold',
    textColor: '#FFFFFF',
    backgroundColor: '#1E293B',
    align: 'center',
    bottomBorderStyle: 'medium',
    bottomBorderColor: DARK,
  },
  row: { ...FRAMED, height: 17, fontSize: 10, textColor: DARK, backgroundColor: '#FFFFFF' },
  total: {
    ...FRAMED,
    height: 24,
    fontSize: 11,
    fontWeight: 'bold',
    textColor: DARK,
    backgroundColor: '#F1F5F9',
    topBorderStyle: 'medium',
    topBorderColor: DARK,
    bottomBorderStyle: 'double',
    bottomBorderColor: DARK,
  },
} as const satisfies Record<string, CellObject>

/** The number of the row with the column headings. */
const HEADING_ROW = 5

/** The width of a title's letter, in column characters: titles are bold and larger. */
const TITLE_LETTER_WIDTH = 1.2

/** The workbook of a list: company, headings, rows with real numbers, and totals. */
export function tableWorkbook<Row extends object>(table: ExportedTable<Row>): Promise<Blob> {
  const { title, subtitle, columns, sheetName: name = 'البيانات' } = table
  const data = table.data ?? []
  const list = [
    columns.map(({ label }) => ({ ...STYLES.heading, value: label })),
    ...data.map((row, i) => columns.map((column) => dataCell(column, row, i))),
    ...(hasTotals(columns, data) ? [columns.map((column, i) => totalCell(column, data, i))] : []),
  ]
  const widths = columns.map((_, i) => widthOf(list.map((row) => row[i])))
  const tableWidth = widths.reduce((total, width) => total + width, 0)
  /** A cell across all columns. A text longer than the table is wide wraps. */
  const fullWidthRow = (value: string, style: CellObject & { height: number }): Cell[] => {
    const lines = Math.ceil((value.length * TITLE_LETTER_WIDTH) / tableWidth)
    const wrapping = lines > 1 && { wrap: true, height: style.height * lines }
    return [{ ...style, ...wrapping, value, columnSpan: columns.length }]
  }
  const rows = [
    fullWidthRow(issuerName(), STYLES.company),
    fullWidthRow(subtitle ? `${title} — ${subtitle}` : title, STYLES.title),
    fullWidthRow(exportInfo(), STYLES.info),
    [],
    ...list,
  ]
  return workbookOf({ name, rows, widths, headings: [HEADING_ROW, HEADING_ROW] })
}

function exportInfo(): string {
  const company = signedInCompany()
  return [
    `تاريخ التصدير: ${formatDateTime(new Date())}`,
    `القائم بالتصدير: ${userName()}`,
    `السجل: ${company.commercial_reg || company.cr_number || '-'}`,
    `الرقم الضريبي: ${company.vat_number || company.tax_number || '-'}`,
  ].join(' | ')
}

function dataCell<Row extends object>(column: ColumnDescriptor<Row>, row: Row, i: number): CellObject {
  const { type, numFmt } = column
  const value = column.getRawValue ? column.getRawValue(row) : shownValue(column, row)
  const style = i % 2 ? { ...STYLES.row, backgroundColor: '#F8FAFC' } : STYLES.row
  if (type === 'currency') return { ...style, ...amount(leadingNumber(value), moneyFormat(numFmt)) }
  if (type === 'number') return { ...style, ...quantity(leadingNumber(value), numFmt) }
  return { ...style, value: String(value ?? ''), align: type === 'date' ? 'center' : 'right' }
}

function totalCell<Row extends object>(
  column: ColumnDescriptor<Row>,
  data: readonly Row[],
  i: number,
): CellObject {
  const { type, numFmt, total } = column
  if (i === 0 || !total) return { ...STYLES.total, value: i === 0 ? 'الإجمالي الكلي' : '', align: 'center' }
  const sum = columnTotal(column, data)
  const written = type === 'currency' ? amount(roundAmount(sum), moneyFormat(numFmt)) : quantity(sum, numFmt)
  return { ...STYLES.total, ...written }
}

const amount = (value: number | null, format: string) =>
  ({ value: value ?? 0, format, align: 'right' }) as const

/** The precision of stock quantities. */
const MAX_DECIMALS = 4

/** Shows all decimals of a quantity, because 0.375 kg rounded to whole numbers would read as 0. */
function quantity(value: number | null, numFmt = '#,##0') {
  const rounded = round(value ?? 0, MAX_DECIMALS)
  const decimals = String(rounded).split('.')[1]?.length ?? 0
  return amount(rounded, numFmt === '#,##0' && decimals > 0 ? getExcelNumFmt(decimals) : numFmt)
}

/** '#,##0.00' marks a money column. The number of decimals comes from the company's settings. */
const moneyFormat = (numFmt = '#,##0.00'): string => (numFmt === '#,##0.00' ? getExcelNumFmt() : numFmt)
