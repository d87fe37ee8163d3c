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
import { inputSaved } from '../../shell/typedInput.ts'

/** Sends the form by its own button. A refusal is told and leaves everything as it was typed; then there is no answer. */
export async function sendPageForm<T>(
  form: ActEvent<'submit'>['currentTarget'],
  send: () => Promise<Answer<T>>,
  failed?: string,
): Promise<Success<T> | null> {
  const button = form.querySelector('.btn[type=submit]') as HTMLButtonElement
  const answer = await withBusy(button, 'جاري الحفظ...', send)
  if (!answer) return null
  if (!answer.ok) {
    showToast(answer.message || failed, 'error')
    if (answer.code === APPROVAL_REQUIRED) demandApproval(form)
    return null
  }
  inputSaved(form as HTMLFormElement)
  countFromHere(form as HTMLFormElement)
  return answer
}

/** What has been saved counts as drawn from now on, so that whoever turns back to what was there before changes something. */
function countFromHere(form: HTMLFormElement): void {
  for (const input of form.querySelectorAll('input')) {
    if (input.type === 'checkbox') input.defaultChecked = input.checked
    else input.defaultValue = input.value
  }
  for (const option of form.querySelectorAll('option')) option.defaultSelected = option.selected
}
