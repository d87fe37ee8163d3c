/** Dialogs that need something from the server before they can show anything. */
import type { Answer } from './api.ts'
import { html } from './html.ts'
import { cancelButton, type Heading, type ModalSize, modalHeader, openModal } from './modal.ts'
import { loadingCard, statusCard } from './status.ts'

interface Loading {
  heading: Heading
  size?: ModalSize
  /** What is said until the answer has come. */
  wait: string
  /** What is said above the reason when there is nothing to show. */
  failed: string
}

/**
 * Opens a dialog that waits, and gives the content that its successor shows. Null when there is none, which the dialog
 * then says, or when it was closed or replaced meanwhile: nothing may open over what its user has gone on to.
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
