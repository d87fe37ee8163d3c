/** Saves forms that stay on their screen. */
import {
  type ActEvent,
  type Answer,
  APPROVAL_REQUIRED,
  type Success,
  showApprovalField,
  showToast,
  submitWithButton,
} from '../../kit/index.ts'
import { snapshotInput } from '../../shell/typedInput.ts'

/**
 * Sends the form with its submit button disabled. An error is shown, keeps the input and returns null. Input typed
 * during the request stays unsaved until the next time.
 */
export async function sendPageForm<T>(
  form: ActEvent<'submit'>['currentTarget'],
  send: () => Promise<Answer<T>>,
  failed?: string,
): Promise<Success<T> | null> {
  const button = form.querySelector('.btn[type=submit]') as HTMLButtonElement
  const markInputSaved = snapshotInput(form as HTMLFormElement)
  const markAsDefaults = captureValues(form)
  const answer = await submitWithButton(button, 'جاري الحفظ...', send)
  if (!answer) return null
  if (!answer.ok) {
    showToast(answer.message || failed, 'error')
    if (answer.code === APPROVAL_REQUIRED) showApprovalField(form)
    return null
  }
  markInputSaved()
  markAsDefaults()
  return answer
}

/**
 * Remembers the values that are being sent. The returned function makes them the fields' default values, so that
 * changing one back later counts as a change.
 */
function captureValues(form: HTMLElement): () => void {
  const inputs = [...form.querySelectorAll('input')].map((input) => ({ input, ...defaultsOf(input) }))
  const options = [...form.querySelectorAll('option')].map((option) => [option, option.selected] as const)
  return () => {
    for (const { input, ...drawn } of inputs) Object.assign(input, drawn)
    for (const [option, isChosen] of options) option.defaultSelected = isChosen
  }
}

const defaultsOf = ({ type, checked, value }: HTMLInputElement) =>
  type === 'checkbox' ? { defaultChecked: checked } : { defaultValue: value }
