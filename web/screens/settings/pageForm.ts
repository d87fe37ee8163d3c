/** Forms that stand on a screen and stay there after they have been saved. */
import {
  type ActEvent,
  type Answer,
  APPROVAL_REQUIRED,
  demandApproval,
  type Success,
  showToast,
  withBusy,
} from '../../kit/index.ts'
import { noteInput } from '../../shell/typedInput.ts'

/**
 * Sends the form by its own button. A refusal is told and leaves everything as it was typed; then there is no answer. Whatever
 * is typed meanwhile waits for the next time.
 */
export async function sendPageForm<T>(
  form: ActEvent<'submit'>['currentTarget'],
  send: () => Promise<Answer<T>>,
  failed?: string,
): Promise<Success<T> | null> {
  const button = form.querySelector('.btn[type=submit]') as HTMLButtonElement
  const countAsSaved = noteInput(form as HTMLFormElement)
  const countFromHere = noteDrawn(form)
  const answer = await withBusy(button, 'جاري الحفظ...', send)
  if (!answer) return null
  if (!answer.ok) {
    showToast(answer.message || failed, 'error')
    if (answer.code === APPROVAL_REQUIRED) demandApproval(form)
    return null
  }
  countAsSaved()
  countFromHere()
  return answer
}

/** What has been saved counts as drawn from then on, so that whoever turns back to what was there before changes something. */
function noteDrawn(form: HTMLElement): () => void {
  const inputs = [...form.querySelectorAll('input')].map((input) => ({ input, ...drawnOf(input) }))
  const options = [...form.querySelectorAll('option')].map((option) => [option, option.selected] as const)
  return () => {
    for (const { input, ...drawn } of inputs) Object.assign(input, drawn)
    for (const [option, isChosen] of options) option.defaultSelected = isChosen
  }
}

const drawnOf = ({ type, checked, value }: HTMLInputElement) =>
  type === 'checkbox' ? { defaultChecked: checked } : { defaultValue: value }
