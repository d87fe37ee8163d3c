/** What personnel records need a manager's consent for. */
import { promptManagerPassword } from '../../frame/index.ts'
import { type Answer, callApi, callMember, isAside, type Method, once, showToast } from '../../kit/index.ts'
import { tabAfter } from '../../shell/router.ts'
import { currentScreen } from '../../shell/routes.ts'

export type HrTab = 'employees' | 'departments' | 'positions' | 'shifts' | 'attendance' | 'leaves'

/** Shows the list that holds the record, where the workspace is on screen and no form waits for the record. */
export async function staffChanged(tab: HrTab): Promise<void> {
  if (!isAside() && currentScreen()?.route === 'hr') await callMember('switchHrTab', tab)
}

interface ProtectedAct<T> {
  /** Names the record, so that a second press while the first one runs does nothing. */
  key: string
  title: string
  /** Asked of an act that cannot be undone, also where no password is asked for. */
  question?: string
  method: Method
  path: string
  body?: object
  tab: HrTab
  done(answer: { data: T; message: string }): string
  failed: string
}

/** Asks for the manager's password where the company protects such acts, and then does it. */
export function doProtected<T>(act: ProtectedAct<T>): Promise<void> {
  const { key, title, question, method, path, body, tab, done, failed } = act
  return once(key, async () => {
    const password = await promptManagerPassword(title, question, undefined, question)
    if (!password) return
    const next = tabAfter(tab)
    const answer: Answer<T> = await callApi<T>(method, path, {
      ...body,
      managerApproval: { ...body, password },
    })
    if (!answer.ok) return showToast(answer.message || failed, 'error')
    showToast(done(answer), 'success')
    await staffChanged(next())
  })
}
