/** Tests the saved connection to the tax authority and shows the result. */
import {
  type Answer,
  callApi,
  type Failure,
  type Html,
  html,
  notice,
  render,
  showToast,
  submitWithButton,
} from '../../kit/index.ts'

/** Whether this server did not answer. That says nothing about the authority. */
const isServerSilent = ({ code }: Failure): boolean => ['NO_ANSWER', 'NO_JSON'].includes(code)

export const testBox = (id: string): Html => html`<div id="${id}" role="status" hidden></div>`

export async function runConnectionTest(button: HTMLButtonElement, box: HTMLElement): Promise<void> {
  box.hidden = true
  const answer = await submitWithButton(button, 'جاري فحص الاتصال...', () =>
    callApi('POST', 'tenant/eta/test-connection'),
  )
  if (!answer) return
  render(box, report(answer))
  box.hidden = false
  box.scrollIntoView({ block: 'nearest' })
  const { ok, message } = answer
  if (ok) showToast(message || 'تم الاتصال بنجاح.', 'success')
  else showToast(message || 'فشل فحص الاتصال.', isServerSilent(answer) ? 'error' : 'warning')
}

function report(answer: Answer<unknown>): Html {
  const { ok, message } = answer
  if (ok) return notice('success', 'check', labelled('نجاح الاتصال:', message))
  const label = isServerSilent(answer) ? 'خطأ في الاتصال:' : 'تقرير التشخيص:'
  return notice('danger', 'warning', labelled(label, message))
}

const labelled = (label: string, message: string): Html =>
  html`<b>${label}</b> <span class="eta-report">${message}</span>`
