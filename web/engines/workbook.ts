/** The .xlsx writer. It is large for what it does, so pages load this module only when an export begins. */
import writeWorkbook, { type Feature, type SheetData } from 'write-excel-file/universal'
import { escapeHtml } from '../../core/text.ts'
import { userName } from './company.ts'

export interface Sheet {
  name: string
  rows: SheetData
  /** In characters. */
  widths: readonly number[]
}

/** A workbook of one sheet, from right to left as Arabic is read. */
export function workbookOf({ name, rows, widths }: Sheet): Promise<Blob> {
  const sheet = {
    sheet: sheetName(name),
    columns: widths.map((width) => ({ width })),
    rightToLeft: true,
    showGridLines: true,
  }
  return writeWorkbook(rows, sheet, { fontFamily: 'Calibri', features: [properties()] }).toBlob()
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
