import { safeFileName } from '../../core/text.ts'
import { bridge, type FileResult } from '../kit/bridge.ts'
import { showToast } from '../kit/toast.ts'
import { callDesktop } from './desktop.ts'
import type { ExportedTable } from './tableWorkbook.ts'

/**
 * Loads the workbook modules in advance, so that a displayed report can still be exported after the
 * connection is lost.
 */
export function preloadWorkbookWriter(): void {
  Promise.all([import('./tableWorkbook.ts'), import('./workbook.ts')]).catch((error) => console.warn(error))
}

/**
 * Exports a table as an .xlsx file. In the desktop window the user chooses the path, in a browser it is
 * downloaded.
 */
export async function exportTable<Row extends object>(
  table: ExportedTable<Row>,
): Promise<FileResult | undefined> {
  const writer = await import('./tableWorkbook.ts').catch((error) => console.error(error))
  if (!writer) {
    showToast('لم يتم تحميل مكتبة جداول البيانات. يرجى تحديث الصفحة ثم إعادة المحاولة.', 'error')
    return undefined
  }
  try {
    return await saveWorkbook(await writer.tableWorkbook(table), table)
  } catch (error) {
    console.error(error)
    showToast('تعذر إعداد ملف الإكسل، ولم يُحفظ أي ملف. يرجى إعادة المحاولة.', 'error')
    return undefined
  }
}

async function saveWorkbook(
  workbook: Blob,
  { filename = 'export', title }: { filename?: string; title: string },
): Promise<FileResult | undefined> {
  const fileName = `${safeFileName(filename)}.xlsx`
  const save = bridge()?.saveFileDialog
  if (!save) {
    downloadFile(workbook, fileName)
    showToast(`تم تصدير ملف الإكسل بنجاح: ${fileName}`, 'success')
    return undefined
  }
  const file = {
    defaultFileName: fileName,
    bufferBase64: await base64Of(workbook),
    title: `حفظ ملف إكسل — ${title}`,
  }
  return callDesktop(() => save(file), {
    done: (saved) =>
      !saved.canceled && !saved.error && `تم حفظ ملف الإكسل بنجاح: ${saved.fileName || fileName}`,
    failed: 'تعذر حفظ ملف الإكسل: ',
  })
}

/** Downloads a file that the page has created. */
export function downloadFile(content: Blob, fileName: string): void {
  const link = document.createElement('a')
  link.href = URL.createObjectURL(content)
  link.download = fileName
  document.body.append(link)
  link.click()
  // The browser reads the link only after the click has returned.
  setTimeout(() => {
    link.remove()
    URL.revokeObjectURL(link.href)
  }, 500)
}

/** The content of a file in Base64. */
export function base64Of(content: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader()
    reader.onload = () => resolve(String(reader.result).split(',')[1] ?? '')
    reader.onerror = () => reject(reader.error)
    reader.readAsDataURL(content)
  })
}

/** The letters of a spreadsheet column: 1 is A, 27 is AA. */
export function colLetter(column: number): string {
  if (column <= 0) return ''
  const letter = (column - 1) % 26
  return colLetter((column - letter - 1) / 26) + String.fromCharCode(65 + letter)
}

export const erpExcelEngine = { exportTable, colLetter }
