/** Dialogs that have to load something before they can show their content. */
import type { Answer } from './api.ts'
import { html } from './html.ts'
import { cancelButton, type Heading, type ModalSize, modalHeader, openModal } from './modal.ts'
import { loadingCard, statusCard } from './status.ts'

interface Loading {
  heading: Heading
  size?: ModalSize
  wait: string
  /** The title of the message if loading fails. */
  failed: string
}

/**
 * Opens a waiting dialog and returns the loaded content, for the dialog that the caller then opens. Returns
 * null if loading failed, which the dialog shows, or if the dialog has been closed or replaced meanwhile:
 * then the caller must open nothing.
 */
export async function loadInDialog<T>(
  { heading, size, wait, failed }: Loading,
  content: Promise<Answer<T>>,
): Promise<T | null> {
  void openModal(html`${modalHeader(heading)}<div class="modal-body">${loadingCard(wait)}</div>`, size)
  const box = document.querySelector('.modal-content')
  const answer = await content
  if (!box?.isConnected) return null
  if (answer.ok) return answer.data
  void openModal(
    html`${modalHeader(failed)}
      <div class="modal-body">${statusCard({ state: 'failed', title: failed, text: answer.message })}</div>
      <footer class="modal-footer">${cancelButton('إغلاق')}</footer>`,
    size,
  )
  return null
}
