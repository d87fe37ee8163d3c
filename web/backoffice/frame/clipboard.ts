import { copyText, showToast } from '../../kit/index.ts'

/** Shows whether the text was copied. */
export async function copyToClipboard(text: string, successMsg = 'تم النسخ إلى الحافظة'): Promise<void> {
  if (await copyText(text)) showToast(successMsg, 'success')
  else showToast('فشل النسخ التلقائي', 'error')
}
