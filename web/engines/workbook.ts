/** The .xlsx writer. It is large for what it does, so pages load this module only when an export begins. */
import writeWorkbook, {
  type Cell,
  type CellObject,
  type Feature,
  type SheetData,
} from 'write-excel-file/universal'
import { isRealDate } from '../../core/dates.ts'
import { escapeHtml, hasArabicLetter } from '../../core/text.ts'
import { companySettings, userName } from './company.ts'

export interface Sheet {
  name: string
  rows: SheetData
  /** In characters. */
  widths: readonly number[]
  /** The first and the last row of the headings, from 1. */
  headings: readonly [first: number, last: number]
}

/** Wide enough for the longest text of a column, within reason. */
export function widthOf(cells: readonly Cell[], least = 13): number {
  const texts = cells.map((cell) => String((cell as CellObject | null | undefined)?.value || ''))
  return texts.reduce((width, { length }) => Math.max(width, Math.min(42, length + 4)), least)
}

/** A workbook of one sheet, from right to left as Arabic is read. */
export function workbookOf({ rows: sent, ...given }: Sheet): Promise<Blob> {
  const rows = sent.map((row, i) =>
    (i < given.headings[1] ? row : wrapped(row, given.widths)).map(withFormat),
  )
  const name = sheetName(given.name)
  const sheet = {
    sheet: name,
    columns: given.widths.map((width) => ({ width })),
    rightToLeft: true,
    showGridLines: true,
    orientation: 'landscape',
    stickyRowsCount: given.headings[1],
  } as const
  const features = [properties(), pages({ ...given, name }), READING_ORDER]
  return writeWorkbook(rows, sheet, { fontFamily: 'Calibri', features }).toBlob()
}

/**
 * Texts are read from right to left, and what has a format from left to right: numbers, days, and codes. If a cell says
 * nothing, some spreadsheet programs scramble an Arabic text with Latin words or numbers in it. The writer knows no order.
 */
const READING_ORDER: Feature<Blob> = {
  files: {
    transform: {
      'xl/styles.xml': {
        transform: (xml) =>
          xml.replace(
            /<xf ([^>]*?)(?: applyAlignment="1")?>(?:<alignment(.*?)\/>)?<\/xf>/g,
            (_, style: string, alignment = '') =>
              `<xf ${style} applyAlignment="1"><alignment${alignment} readingOrder="${style.startsWith('numFmtId') ? 1 : 2}"/></xf>`,
          ),
      },
    },
  },
}

/** A day becomes one for the sheet as well, as if somebody had typed it there: only then can people group by month. */
const withFormat = (cell: Cell): Cell =>
  isWritten(cell) ? { ...cell, ...(dayIn(cell) ?? codeIn(cell)) } : cell

/** Stores codes and phone numbers as texts, or a spreadsheet would turn them into numbers when their cell is edited. */
const codeIn = ({ value, align = 'right' }: CellObject): Pick<CellObject, 'format' | 'align'> | undefined =>
  typeof value === 'string' && value && !hasArabicLetter(value) ? { format: '@', align } : undefined

const isWritten = (cell: Cell): cell is CellObject =>
  typeof cell === 'object' && cell !== null && 'value' in cell

/** It looks as its text did: as 2026-09-28, perhaps with a time of day, or as the company writes days. */
function dayIn({ value }: CellObject): Pick<CellObject, 'value' | 'format'> | undefined {
  const [, text = '', time = ''] = /^([\d/-]{10})( \d\d:\d\d)?$/.exec(String(value)) ?? []
  const [first, second, year] = text.split('/')
  const isMonthFirst = companySettings().date_format === 'MM/DD/YYYY'
  const day = year ? [year, ...(isMonthFirst ? [first, second] : [second, first])].join('-') : text
  if (!isRealDate(day)) return undefined
  const shortFormat = isMonthFirst ? 'mm/dd/yyyy' : 'dd/mm/yyyy'
  const format = (year ? shortFormat : 'yyyy-mm-dd') + (time && ' hh:mm')
  // A sheet knows no zones.
  return { value: new Date(`${day}T${time.trim() || '00:00'}Z`), format }
}

/** In points. */
const LINE_HEIGHT = 15
const MOST_LINES = 10

/** A text that is longer than its column goes on below: the next cell would cut it off, also on paper. */
function wrapped(row: SheetData[number], widths: readonly number[]): SheetData[number] {
  const lines = row.map((cell, i) => linesOf(cell, widths[i]))
  const most = Math.min(MOST_LINES, Math.max(...lines))
  if (most < 2) return row
  const below = { wrap: true, height: most * LINE_HEIGHT + 4 }
  return row.map((cell, i) =>
    isWritten(cell)
      ? ({ alignVertical: 'center', ...cell, ...((lines[i] ?? 1) > 1 && below) } as CellObject)
      : cell,
  )
}

const linesOf = (cell: Cell, width = Infinity): number =>
  isWritten(cell) && !cell.columnSpan && typeof cell.value === 'string'
    ? Math.ceil(cell.value.length / (width - 2))
    : 1

/** So many characters stand side by side on a page before they become too small to read. */
const PAGE_WIDTH = 300

/**
 * Sheets are printed as wide as one page, with the headings on each. What would be too small then takes more pages side by
 * side, each with the first column. The writer itself only lays sheets on their side.
 */
function pages({ name, widths, headings: [first, last] }: Omit<Sheet, 'rows'>): Feature<Blob> {
  const across = Math.ceil(widths.reduce((sum, width) => sum + width, 0) / PAGE_WIDTH)
  const quoted = `'${name.replaceAll("'", "''")}'`
  const repeated = [...(across > 1 ? ['$A:$A'] : []), `$${first}:$${last}`].map((part) => `${quoted}!${part}`)
  const titles = `<definedNames><definedName name="_xlnm.Print_Titles" localSheetId="0">${escapeHtml(repeated.join())}</definedName></definedNames>`
  const margins = { left: 0.4, right: 0.4, top: 0.4, bottom: 0.4, header: 0.2, footer: 0.2 }
  return {
    files: {
      transform: {
        'xl/worksheets/sheet{id}.xml': {
          transformElementAttributes: (element, attributes) => {
            if (element === 'pageMargins') return margins
            return element === 'pageSetup'
              ? { ...attributes, fitToWidth: across, fitToHeight: 0 }
              : attributes
          },
          transform: (xml) =>
            xml.replace(/<worksheet [^>]*>/, '$&<sheetPr><pageSetUpPr fitToPage="1"/></sheetPr>'),
        },
        'xl/workbook.xml': {
          // The writer leaves room for names, and spreadsheet programs refuse a file with two such rooms.
          transform: (xml) =>
            xml.replace(/<definedNames ?\/>/, '').replace('</sheets>', (end) => end + titles),
        },
      },
    },
  }
}

/** Spreadsheet programs refuse a file whose sheets are named otherwise. */
function sheetName(text: string): string {
  return (
    text
      .replace(/[:\\/?*[\]]/g, ' ')
      .slice(0, 31)
      .replace(/^['\s]+|['\s]+$/g, '') || 'البيانات'
  )
}

/** Who has made the file and when, which the writer itself leaves out. */
function properties(): Feature<Blob> {
  const now = new Date().toISOString()
  const time = (name: string) => `<dcterms:${name} xsi:type="dcterms:W3CDTF">${now}</dcterms:${name}>`
  const type = 'application/vnd.openxmlformats-package.core-properties+xml'
  const relation = 'http://schemas.openxmlformats.org/package/2006/relationships/metadata/core-properties'
  return {
    files: {
      transform: {
        '[Content_Types].xml': {
          insert: () => `<Override PartName="/docProps/core.xml" ContentType="${type}"/>`,
        },
        '_rels/.rels': {
          insert: () => `<Relationship Id="properties" Type="${relation}" Target="docProps/core.xml"/>`,
        },
      },
      write: {
        files: () => ({
          'docProps/core.xml': `<?xml version="1.0" encoding="UTF-8" standalone="yes"?>
<cp:coreProperties xmlns:cp="http://schemas.openxmlformats.org/package/2006/metadata/core-properties"
  xmlns:dc="http://purl.org/dc/elements/1.1/" xmlns:dcterms="http://purl.org/dc/terms/"
  xmlns:xsi="http://www.w3.org/2001/XMLSchema-instance"><dc:creator>VUVIDAZUR AZE</dc:creator
  ><cp:lastModifiedBy>${escapeHtml(userName())}</cp:lastModifiedBy>${time('created')}${time('modified')}</cp:coreProperties>`,
        }),
      },
    },
  }
}
