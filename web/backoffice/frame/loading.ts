import { type Answer, latest, showToast } from '../../kit/index.ts'
import { currentView } from './router.ts'

const nextForm = {}

/**
 * Loads everything that a form needs. Returns null if a request fails, which is shown to the user, or if he
 * has opened something else meanwhile.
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
