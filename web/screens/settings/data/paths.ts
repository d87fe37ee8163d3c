/** Shows folders and files, and copies, opens and chooses them. */
import {
  act,
  bridge,
  cancelButton,
  copyText,
  type Html,
  html,
  icon,
  modalHeader,
  openModal,
  showToast,
} from '../../../kit/index.ts'
import { storageClient } from './storageClient.ts'

/** Paths read from left to right, even with Arabic folder names. */
export const pathText = (path: string): Html => html`<bdi class="path" dir="ltr">${path}</bdi>`

const MEGABYTE_DECIMALS = 2
export const megabytes = (bytes: number): string => (bytes / 1024 ** 2).toFixed(MEGABYTE_DECIMALS)

export const copyButton = (path: string): Html =>
  html`<button type="button" class="btn btn-sm" ${act('click', copyDbPathToClipboard, path)}>${icon('copy')}نسخ المسار</button>`

export const openButton = (path: string, label = 'فتح المجلد'): Html =>
  html`<button type="button" class="btn btn-sm" ${act('click', openFolderInExplorer, path)}>${icon('folder')}${label}</button>`

export async function copyDbPathToClipboard(text: string): Promise<void> {
  if (await copyText(text)) showToast('تم نسخ المسار إلى الحافظة بنجاح.', 'success')
  else prompt('انسخ المسار:', text)
}

export async function openFolderInExplorer(path: string): Promise<void> {
  const answer = await storageClient.openFolder(path)
  if (answer.ok) return
  const isSilent = answer.status === 0 && !bridge()?.openDataFolder
  const reason = isSilent || !answer.message ? 'تعذر فتح المجلد تلقائياً.' : answer.message
  await messageBox('فتح المجلد', html`<p>${reason}</p><p>مسار المجلد: ${pathText(path)}</p>`)
}

/** Opens the folder dialog at the field's path and writes the chosen one into the field. */
export async function pickFolder(field: HTMLInputElement): Promise<void> {
  try {
    const chosen = await bridge()?.selectDataDirectory?.(field.value)
    if (chosen?.error) throw new Error(chosen.error)
    if (chosen?.selectedPath && !chosen.canceled) field.value = chosen.selectedPath
  } catch (error) {
    showToast(`خطأ في اختيار المجلد: ${(error as Error).message}`, 'error')
  }
}

export const messageBox = (title: string, text: Html): Promise<void> =>
  openModal(
    html`${modalHeader(title)}<div class="modal-body">${text}</div>
      <footer class="modal-footer">${cancelButton('إغلاق')}</footer>`,
    'modal-sm',
  )
