/** Prints documents and saves them as PDF files, with the means of the desktop program or the browser. */
import { safeFileName } from '../../core/text.ts'
import { bridge, type FileResult } from '../kit/bridge.ts'
import { raw } from '../kit/html.ts'
import { a4Document, withBase } from '../kit/print.ts'
import { showToast } from '../kit/toast.ts'
import { callDesktop } from './desktop.ts'
import { type ListReport, listDocument } from './report.ts'
import { isLongDocument, printInSeparateWindow } from './separateWindow.ts'

export interface PrintOptions {
  /** The name of the PDF file, with extension. */
  defaultFileName?: string
  title?: string
  landscape?: boolean
  /** Further options for the desktop program. */
  [more: string]: unknown
}

/** Delays before printing a new window or frame, and before removing the frame again. */
const WINDOW_DELAY_MS = 350
const FRAME_DELAY_MS = 400
const FRAME_REMOVAL_DELAY_MS = 2500

/** Prints a list as a formal report. */
export function printTable<Row extends object>(report: ListReport<Row>): void {
  const fileName = `${safeFileName(report.title || 'report')}.pdf`
  openReportPreview(listDocument(report), fileName, report.title, report.orientation === 'landscape')
}

/** Prints a complete document. */
export function openReportPreview(
  documentText: string,
  defaultFileName = 'report.pdf',
  title = 'تقرير',
  landscape = false,
): Promise<FileResult> {
  return printRawHtml(documentText, { defaultFileName, title, landscape })
}

/**
 * Wraps a fragment of markup into an A4 document. Complete documents only get a `<base>` if they need one.
 */
export function preparePrintableHtml(text: string | null | undefined, options: PrintOptions = {}): string {
  if (!text) return ''
  if (/<!DOCTYPE|<html[\s>]/i.test(text)) return withBase(text, location.origin)
  const { title, landscape } = options
  return a4Document({ title: title || 'مستند للطباعة', landscape, body: raw(text) })
}

/**
 * Prints through the desktop program, or else in a new browser window, or in a hidden frame if popups are
 * blocked.
 */
export async function printRawHtml(
  text: string | null | undefined,
  options: PrintOptions = {},
): Promise<FileResult> {
  const page = preparePrintableHtml(text, options)
  if (!page) return { success: false, error: 'لا يوجد محتوى للطباعة.' }

  const printHtml = bridge()?.printHtml
  if (printHtml) {
    showToast('جاري فتح المستند في المتصفح للطباعة...', 'info')
    return callDesktop(() => printHtml(page, options), {
      done: ({ success }) => success && 'تم فتح المستند في المتصفح للطباعة والمعاينة بنجاح ✓',
      failed: 'خطأ في تشغيل الطباعة: ',
    })
  }
  if (isLongDocument(page)) await printInSeparateWindow(page)
  else if (!printInWindow(page)) await printInFrame(page, options.landscape)
  return { success: true }
}

/** Saves a document as a PDF file. In a browser it opens the print dialog, which can do that. */
export async function exportPdf(text: string, options: PrintOptions = {}): Promise<FileResult> {
  const save = bridge()?.exportPdf
  if (!save) {
    showToast('جاري فتح نافذة الطباعة لحفظ الفاتورة بصيغة PDF...', 'info')
    return printRawHtml(text, options)
  }
  return callDesktop(() => save(text, options), {
    done: ({ success, filePath }) => success && filePath && `تم تصدير ملف PDF بنجاح: ${filePath}`,
    refused: 'فشل تصدير PDF: ',
    failed: 'خطأ في تصدير PDF: ',
  })
}

/** Returns false if the browser blocks the window. Does not wait for printing. */
function printInWindow(page: string): boolean {
  try {
    const opened = window.open('', '_blank')
    if (opened) printWhenLoaded(page, opened, WINDOW_DELAY_MS)
    return opened !== null
  } catch (error) {
    console.warn('No window to print in:', error)
    return false
  }
}

async function printInFrame(page: string, landscape = false): Promise<void> {
  const frame = document.createElement('iframe')
  const [width, height] = landscape ? ['297mm', '210mm'] : ['210mm', '297mm']
  frame.style.cssText = `position: fixed; top: 0; right: -9999px; width: ${width}; height: ${height};
    border: 0; opacity: 0; pointer-events: none`
  document.body.append(frame)
  if (frame.contentWindow) await printWhenLoaded(page, frame.contentWindow, FRAME_DELAY_MS)
  await delay(FRAME_REMOVAL_DELAY_MS)
  frame.remove()
}

/** Prints once all images have loaded, because a missing logo would be missing on paper. */
async function printWhenLoaded(page: string, view: Window, delayMs: number): Promise<void> {
  view.document.write(page)
  view.document.close()
  await delay(delayMs)
  // A written document counts as loaded before its images are.
  await Promise.all([...view.document.images].filter(({ complete }) => !complete).map(waitForImage))
  try {
    view.focus()
    view.print()
  } catch (error) {
    console.error('The document could not be printed:', error)
  }
}

/** Also resolves if the image fails to load. */
const waitForImage = (image: HTMLImageElement): Promise<unknown> =>
  new Promise((resolve) => {
    image.addEventListener('load', resolve)
    image.addEventListener('error', resolve)
  })

const delay = (ms: number): Promise<void> => new Promise((resolve) => setTimeout(resolve, ms))

export const erpPrintEngine = {
  printTable,
  preparePrintableHtml,
  openReportPreview,
  printRawHtml,
  exportPdf,
}
