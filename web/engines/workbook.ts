/** Writes .xlsx files. The library is large, so pages load this module only for an export. */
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
  /** The first and last heading row, counted from 1. */
  headings: readonly [first: number, last: number]
}

/** The width for the longest text of a column, between `least` and 42 characters. */
export function widthOf(cells: readonly Cell[], least = 13): number {
  const texts = cells.map((cell) => String((cell as CellObject | null | undefined)?.value || ''))
  return texts.reduce((width, { length }) => Math.max(width, Math.min(42, length + 4)), least)
}

/** A workbook with one sheet, laid out from right to left. */
export function workbookOf({ rows: sent, ...given }: Sheet): Promise<Blob> {
  const rows = sent.map((row, i) =>
    (i < given.headings[1] ? row : wrapLongTexts(row, given.widths)).map(withCellFormat),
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
  const features = [documentProperties(), pageSetup({ ...given, name }), READING_ORDER]
  return writeWorkbook(rows, sheet, { fontFamily: 'Calibri', features }).toBlob()
}

/**
 * Sets the reading order of each cell: right to left for texts, left to right for cells with a format, that
 * is for numbers, dates and codes. Without it, some spreadsheet programs scramble Arabic texts that contain
 * Latin words or numbers. The library has no option for it.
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

/** Stores dates as real dates, so that spreadsheets can group them by month, and codes as texts. */
const withCellFormat = (cell: Cell): Cell =>
  hasValue(cell) ? { ...cell, ...(dateOf(cell) ?? codeFormatOf(cell)) } : cell

/**
 * Marks codes and phone numbers as texts. Otherwise a spreadsheet turns them into numbers when the cell is
 * edited.
 */
const codeFormatOf = ({
  value,
  align = 'right',
}: CellObject): Pick<CellObject, 'format' | 'align'> | undefined =>
  typeof value === 'string' && value && !hasArabicLetter(value) ? { format: '@', align } : undefined

const hasValue = (cell: Cell): cell is CellObject =>
  typeof cell === 'object' && cell !== null && 'value' in cell

/**
 * Reads a text such as 2026-09-28, perhaps with a time, or a date in the company's format. The cell keeps the
 * look of the text.
 */
function dateOf({ value }: CellObject): Pick<CellObject, 'value' | 'format'> | undefined {
  const [, text = '', time = ''] = /^([\d/-]{10})( \d\d:\d\d)?$/.exec(String(value)) ?? []
  const [first, second, year] = text.split('/')
  const isMonthFirst = companySettings().date_format === 'MM/DD/YYYY'
  const day = year ? [year, ...(isMonthFirst ? [first, second] : [second, first])].join('-') : text
  if (!isRealDate(day)) return undefined
  const shortFormat = isMonthFirst ? 'mm/dd/yyyy' : 'dd/mm/yyyy'
  const format = (year ? shortFormat : 'yyyy-mm-dd') + (time && ' hh:mm')
  // Spreadsheet dates have no time zone.
  return { value: new Date(`${day}T${time.trim() || '00:00'}Z`), format }
}

/** In points. */
const LINE_HEIGHT = 15
const MAX_LINES = 10

/** Wraps texts longer than their column, because the next cell would cut them off. */
function wrapLongTexts(row: SheetData[number], widths: readonly number[]): SheetData[number] {
  const lines = row.map((cell, i) => linesOf(cell, widths[i]))
  const lineCount = Math.min(MAX_LINES, Math.max(...lines))
  if (lineCount < 2) return row
  const wrapping = { wrap: true, height: lineCount * LINE_HEIGHT + 4 }
  return row.map((cell, i) =>
    hasValue(cell)
      ? ({ alignVertical: 'center', ...cell, ...((lines[i] ?? 1) > 1 && wrapping) } as CellObject)
      : cell,
  )
}

const linesOf = (cell: Cell, width = Infinity): number =>
  hasValue(cell) && !cell.columnSpan && typeof cell.value === 'string'
    ? Math.ceil(cell.value.length / (width - 2))
    : 1

/** The width in characters that is still readable on one printed page. */
const MAX_PAGE_WIDTH = 300

/**
 * Prints sheets one page wide, with the headings on each page. Sheets too wide for that use several pages
 * side by side, each with the first column. The library itself only sets the orientation.
 */
function pageSetup({ name, widths, headings: [first, last] }: Omit<Sheet, 'rows'>): Feature<Blob> {
  const pagesWide = Math.ceil(widths.reduce((sum, width) => sum + width, 0) / MAX_PAGE_WIDTH)
  const quoted = `'${name.replaceAll("'", "''")}'`
  const repeated = [...(pagesWide > 1 ? ['$A:$A'] : []), `$${first}:$${last}`].map(
    (part) => `${quoted}!${part}`,
  )
  const titles = `<definedNames><definedName name="_xlnm.Print_Titles" localSheetId="0">${escapeHtml(repeated.join())}</definedName></definedNames>`
  const margins = { left: 0.4, right: 0.4, top: 0.4, bottom: 0.4, header: 0.2, footer: 0.2 }
  return {
    files: {
      transform: {
        'xl/worksheets/sheet{id}.xml': {
          transformElementAttributes: (element, attributes) => {
            if (element === 'pageMargins') return margins
            return element === 'pageSetup'
              ? { ...attributes, fitToWidth: pagesWide, fitToHeight: 0 }
              : attributes
          },
          transform: (xml) =>
            xml.replace(/<worksheet [^>]*>/, '$&<sheetPr><pageSetUpPr fitToPage="1"/></sheetPr>'),
        },
        'xl/workbook.xml': {
          // The library writes an empty `definedNames`, and spreadsheet programs refuse a file with two.
          transform: (xml) =>
            xml.replace(/<definedNames ?\/>/, '').replace('</sheets>', (end) => end + titles),
        },
      },
    },
  }
}

/** Replaces or cuts what spreadsheet programs refuse in a sheet name. */
function sheetName(text: string): string {
  return (
    text
      .replace(/[:\\/?*[\]]/g, ' ')
      .slice(0, 31)
      .replace(/^['\s]+|['\s]+$/g, '') || 'البيانات'
  )
}

/** The author and time of the file, which the library leaves out. */
function documentProperties(): Feature<Blob> {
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
