import { copyFile, mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { safeFileName } from '../../core/text.ts'
import { explainFileError } from '../../src/db/files.ts'
import type { DesktopShell, FileFilter } from '../shell/shell.ts'
import { ANY_FILE, type PickedPath, pickPath } from './pickPath.ts'

export interface DocumentOptions {
  landscape?: unknown
  defaultFileName?: string
  filename?: string
  title?: string
  silent?: boolean
  deviceName?: string
}

export interface FileToSave {
  defaultFileName?: string
  bufferBase64?: string
  title?: string
  filters?: FileFilter[]
}

export interface DocumentResult {
  success?: boolean
  canceled?: true
  error?: string
  filePath?: string
  saved?: true
  /** The path of a document that could be neither opened nor saved. */
  tempFilePath?: string
}

const PDF: FileFilter = { name: 'ملفات PDF', extensions: ['pdf'] }
const WORKBOOK: FileFilter = { name: 'ملفات إكسل (*.xlsx)', extensions: ['xlsx'] }

/**
 * Opens a document in the system's PDF viewer, where users print it. With `silent`, it goes directly to the
 * printer `deviceName`.
 */
export async function printHtml(
  shell: DesktopShell,
  html: string,
  options: DocumentOptions = {},
): Promise<DocumentResult> {
  const { landscape, silent, deviceName, defaultFileName, filename } = options
  const pdf = await shell.renderPdf(html, { landscape: Boolean(landscape) })
  if (silent && deviceName) {
    await shell.printPdf(pdf, deviceName)
    return { success: true }
  }
  const name = safeFileName(defaultFileName || filename || 'document.pdf').replace(/\.pdf$/i, '')
  // Users of a shared computer also share the folder for temporary files.
  const folder = join(shell.folders.temporary, `qorvelium_prints${process.getuid?.() ?? ''}`)
  const filePath = join(folder, `${name}_${Date.now()}.pdf`)
  // Other users of this computer must not read the company's documents.
  await mkdir(folder, { recursive: true, mode: 0o700 })
  await writeFile(filePath, pdf, { mode: 0o600 })
  try {
    await shell.open(filePath)
    return { success: true, filePath }
  } catch (error) {
    return saveInstead(shell, filePath, name, (error as Error).message)
  }
}

async function saveInstead(
  shell: DesktopShell,
  tempFilePath: string,
  name: string,
  reason: string,
): Promise<DocumentResult> {
  console.error('[QORVELIUM Desktop] No PDF viewer:', reason)
  const picked = await pickPath(shell, 'save', {
    title: 'حفظ مستند PDF (تعذر العثور على عارض PDF افتراضي)',
    fileName: `${name}.pdf`,
    filters: [PDF],
  }).catch((error: Error): PickedPath => ({ canceled: true, error: error.message }))
  if (picked.canceled)
    return { success: false, error: `تعذر فتح عارض PDF في النظام: ${reason}`, tempFilePath }
  await withReason(copyFile(tempFilePath, picked.filePath))
  return { success: true, filePath: picked.filePath, saved: true }
}

/** Gives the user a reason, for instance that the file is still open in a viewer. */
const withReason = (writing: Promise<void>): Promise<void> =>
  writing.catch((error) => {
    throw new Error(explainFileError(error), { cause: error })
  })

export async function exportPdf(
  shell: DesktopShell,
  html: string,
  options: DocumentOptions = {},
): Promise<DocumentResult> {
  const { landscape, defaultFileName, title } = options
  const pdf = await shell.renderPdf(html, { landscape: Boolean(landscape) })
  const picked = await pickPath(shell, 'save', {
    title: title || 'حفظ المستند بصيغة PDF',
    fileName: defaultFileName || 'document.pdf',
    filters: [PDF],
  })
  if (picked.canceled) return { canceled: true }
  await withReason(writeFile(picked.filePath, pdf))
  return { success: true, filePath: picked.filePath }
}

/** Saves a file that a page has created, such as a workbook. */
export async function saveFileDialog(
  shell: DesktopShell,
  { defaultFileName, bufferBase64, title, filters }: FileToSave = {},
): Promise<PickedPath> {
  const picked = await pickPath(shell, 'save', {
    title: title || 'تحديد مسار حفظ ملف الإكسل (Excel Export)',
    folder: shell.folders.downloads,
    fileName: defaultFileName || 'export.xlsx',
    filters: filters ?? [WORKBOOK, ANY_FILE],
  })
  if (picked.canceled) return picked
  if (typeof bufferBase64 !== 'string') throw new Error('The page has sent no content.')
  await withReason(writeFile(picked.filePath, Buffer.from(bufferBase64, 'base64')))
  return picked
}
