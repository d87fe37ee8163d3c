/** Dialogs that need something from the server before they can show anything. */
import {
  type Answer,
  cancelButton,
  type Heading,
  type Html,
  html,
  latest,
  loadingCard,
  type ModalSize,
  modalHeader,
  openModal,
  render,
  showToast,
  statusCard,
} from '../../kit/index.ts'
import { currentView } from '../frame/index.ts'

interface LoadedDialog<T> {
  heading: Heading
  size?: ModalSize
  /** What is said until the answer has come. */
  wait: string
  /** What is said above the reason when there is nothing to show. */
  failed: string
  content: Promise<Answer<T>>
  draw(data: T): Html
}

/** Opens at once and shows its content when it has come, unless it was closed or replaced meanwhile. */
export async function openLoaded<T>({
  heading,
  size,
  wait,
  failed,
  content,
  draw,
}: LoadedDialog<T>): Promise<void> {
  void openModal(html`${modalHeader(heading)}<div class="modal-body">${loadingCard(wait)}</div>`, size)
  const box = document.querySelector('.modal-content')
  const answer = await content
  if (box?.isConnected) render(box, answer.ok ? draw(answer.data) : failure(failed, answer.message))
}

const failure = (title: string, text: string): Html => html`${modalHeader(title)}
  <div class="modal-body">${statusCard({ state: 'failed', title, text })}</div>
  <footer class="modal-footer">${cancelButton('إغلاق')}</footer>`

const nextForm = {}

/**
 * Waits for all that a form is filled with. Null when something of it cannot be had, which the user is told, or when he
 * has gone on to something else, over which nothing may open.
 */
export async function loadForForm<T extends unknown[]>(
  ...requests: { [I in keyof T]: Promise<Answer<T[I]>> }
): Promise<T | null> {
  const view = currentView()
  const isLatest = latest(nextForm)
  const answers: Answer<unknown>[] = await Promise.all(requests)
  if (!isLatest() || currentView() !== view || document.querySelector('.modal-content')) return null
  const refusal = answers.find((answer) => !answer.ok)
  if (refusal) showToast(refusal.message, 'error')
  return refusal ? null : (answers.map((answer) => answer.ok && answer.data) as T)
}
