/** Refreshes the staff workspace after a change, and sends changes that need a manager's approval. */
import { promptManagerPassword } from '../../frame/index.ts'
import {
  type Answer,
  callApi,
  callMember,
  isDialogWaiting,
  type Method,
  runUnlessBusy,
  showToast,
} from '../../kit/index.ts'
import { tabAfterAction } from '../../shell/router.ts'
import { currentScreen } from '../../shell/routes.ts'

export type HrTab = 'employees' | 'departments' | 'positions' | 'shifts' | 'attendance' | 'leaves'

/**
 * Opens the tab with the changed record, if the staff workspace is on screen and no form is waiting for the
 * record.
 */
export async function staffChanged(tab: HrTab): Promise<void> {
  if (!isDialogWaiting() && currentScreen()?.route === 'hr') await callMember('switchHrTab', tab)
}

interface ProtectedAction<T> {
  /** Identifies the record, so that a second click does nothing while the first one is running. */
  key: string
  title: string
  /** Asked before an action that cannot be undone, even if no password is required. */
  question?: string
  method: Method
  path: string
  body?: object
  tab: HrTab
  done(answer: { data: T; message: string }): string
  failed: string
}

/** Asks for a manager's password if the company requires one, then sends the request. */
export function runProtected<T>(action: ProtectedAction<T>): Promise<void> {
  const { key, title, question, method, path, body, tab, done, failed } = action
  return runUnlessBusy(key, async () => {
    const password = await promptManagerPassword(title, question, undefined, question)
    if (!password) return
    const next = tabAfterAction(tab)
    const answer: Answer<T> = await callApi<T>(method, path, {
      ...body,
      managerApproval: { ...body, password },
    })
    if (!answer.ok) return showToast(answer.message || failed, 'error')
    showToast(done(answer), 'success')
    await staffChanged(next())
  })
}
