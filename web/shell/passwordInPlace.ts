/**
 * A session that ends takes nothing along that somebody has typed: he is asked for his password in place, and goes on.
 * Until then the page shows nothing of his and asks the server for nothing, since others may sign in here meanwhile.
 */
import type { SessionDetails } from '../../src/access/types.ts'
import {
  type ActEvent,
  act,
  bidi,
  callApi,
  checkFields,
  field,
  html,
  icon,
  onNewToken,
  readFields,
  render,
  saveSession,
  signIn,
  withBusy,
} from '../kit/index.ts'
import { session } from './session.ts'
import { isSaid, RESTORED } from './standingWords.ts'
import { leaveAtOnce, wouldLoseInput } from './typedInput.ts'

interface Question {
  dialog: HTMLDialogElement
  answered: PromiseWithResolvers<void>
  /** Where the user was, and goes on. */
  place: Element | null
}

let question: Question | undefined

const returns: (() => void)[] = []

/** Tells whenever the user is back who had to give his password. */
export function onReturn(listener: () => void): void {
  returns.push(listener)
}

/** Kept once the user is signed in again; nothing where nobody is being asked. */
export const passwordAwaited = (): Promise<void> | undefined => question?.answered.promise

/** What was typed before a restore belongs to other books, and cannot be saved. */
const hasReason = (): boolean =>
  question !== undefined || (wouldLoseInput() && session.currentCompany !== null && !isSaid(RESTORED))

/**
 * To be called when nobody is signed in any more, or somebody else. The promise is kept when the user is back; where
 * nothing was typed the page is left, and the promise gives false.
 */
export async function sessionEnded(leave: () => void): Promise<boolean> {
  if (!hasReason()) {
    leave()
    return false
  }
  question ??= ask()
  await question.answered.promise
  return true
}

function ask(): Question {
  const place = document.activeElement
  const dialog = document.createElement('dialog')
  dialog.className = 'session-ended'
  const { name = '', username, email } = session.currentUser ?? {}
  render(
    dialog,
    html`<form novalidate ${act('submit', answer)}>
      <h2 class="card-title">${icon('lock')}انتهت جلسة العمل</h2>
      <p>${bidi(`ما كتبته ما زال هنا ولم يضع منه شيء. أدخل كلمة مرور ${name} للمتابعة من حيث توقفت.`)}</p>
      <input type="text" name="username" autocomplete="username" value="${username || email}" hidden>
      ${field(
        { id: 'session-password', label: 'كلمة المرور', required: true },
        html`<input type="password" class="input" id="session-password" name="password" autocomplete="current-password" required autofocus>`,
      )}
      <div class="session-refusal" role="alert"></div>
      <footer class="toolbar">
        <button type="submit" class="btn btn-primary">متابعة العمل</button>
        <button type="button" class="btn btn-quiet" ${act('click', leaveInput)}>ترك ما كتبته والخروج</button>
      </footer>
    </form>`,
  )
  // It is left by its buttons alone. A browser closes it against its will when somebody insists.
  dialog.addEventListener('cancel', (event) => event.preventDefault())
  dialog.addEventListener('close', () => dialog.showModal())
  addEventListener('keydown', keepKey, true)
  document.body.append(dialog)
  dialog.showModal()
  return { dialog, answered: Promise.withResolvers(), place }
}

/** The screen and the dialogs below take keys for themselves, also while nothing has the focus. */
function keepKey(event: KeyboardEvent): void {
  event.stopPropagation()
  if (event.key === 'Escape') event.preventDefault()
}

async function answer({ currentTarget }: ActEvent<'submit'>): Promise<void> {
  const form = currentTarget as HTMLFormElement
  if (!checkFields(form)) return
  const { username, password } = readFields<{ username: string; password: string }>(form)
  const company = session.currentCompany
  const companyEmail = company?.slug || company?.email || ''
  const button = form.querySelector('[type=submit]') as HTMLButtonElement
  const answer = await withBusy(button, 'جارٍ التحقق...', () =>
    signIn({ companyEmail, username, password, rememberMe: false }),
  )
  if (!answer) return
  const refuse = (message: string) => {
    const place = form.querySelector('.session-refusal') as HTMLElement
    render(place, html`<p class="form-error">${bidi(message)}</p>`)
  }
  if (!answer.ok) return refuse(answer.message)
  if (!isOwnUser(answer.data.user)) {
    // Nobody works by the session that he has got.
    const headers = { Authorization: `Bearer ${answer.data.token}` }
    void callApi('POST', 'auth/logout', undefined, undefined, headers)
    return refuse(OTHER_USER)
  }
  saveSession({ ...answer.data, company })
  goOn()
}

/** A user name may have gone to somebody else since the page was opened, and he gets nothing of what is on it. */
const isOwnUser = (user: object | null): boolean =>
  (user as SessionDetails['user'] | null)?.id === session.currentUser?.id

const OTHER_USER =
  'اسم المستخدم هذا صار لمستخدم آخر، وكلمة المرور كلمته. سجّل الدخول باسمك الحالي في صفحة أخرى من هذا المتصفح لتتابع هنا من حيث توقفت.'

function goOn(): void {
  removeEventListener('keydown', keepKey, true)
  question?.dialog.remove()
  if (question?.place instanceof HTMLElement) question.place.focus()
  question?.answered.resolve()
  question = undefined
  for (const listener of returns) listener()
}

/** The start of the page finds out who is signed in by now, if anybody is. */
const leaveInput = () => leaveAtOnce(() => location.reload())

/** The user may also sign in again on another page. */
export function watchSignIns(): void {
  onNewToken(async () => {
    if (!question) return
    const answer = await callApi<SessionDetails>('GET', 'auth/me')
    if (answer.ok && isOwnUser(answer.data.user)) goOn()
  })
}
