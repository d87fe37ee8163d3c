import { type Answer, latest, showToast } from '../../kit/index.ts'
import { currentView } from './router.ts'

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
