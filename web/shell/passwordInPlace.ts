/**
 * Asks for the password in a dialog if the session ends while the user has unsaved input, so that nothing
 * typed is lost. Until the user has signed in again, the page is covered and sends no requests, because
 * another user may sign in on this browser meanwhile.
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
  submitWithButton,
} from '../kit/index.ts'
import { isBannerShown, RESTORED } from './banners.ts'
import { session } from './session.ts'
import { leaveWithoutAsking, wouldLoseInput } from './typedInput.ts'

interface Question {
  dialog: HTMLDialogElement
  answered: PromiseWithResolvers<void>
  /** The element that gets the focus back. */
  place: Element | null
}

let question: Question | undefined

const signInListeners: (() => void)[] = []

/** Calls back each time the user has signed in again through the dialog. */
export function onSignedInAgain(listener: () => void): void {
  signInListeners.push(listener)
}

/** Resolves when the user has signed in again. Undefined if no password is being asked for. */
export const whenSignedInAgain = (): Promise<void> | undefined => question?.answered.promise

/** After a restore the typed data cannot be saved, because it belongs to the replaced database. */
const mustAskForPassword = (): boolean =>
  question !== undefined || (wouldLoseInput() && session.currentCompany !== null && !isBannerShown(RESTORED))

/**
 * Called when the session has ended or belongs to another user. Without unsaved input it calls `leave` and
 * resolves to false. Otherwise it resolves to true once the user has signed in again.
 */
export async function handleSessionEnd(leave: () => void): Promise<boolean> {
  if (!mustAskForPassword()) {
    leave()
    return false
  }
  question ??= openPasswordDialog()
  await question.answered.promise
  return true
}

function openPasswordDialog(): Question {
  const place = document.activeElement
  const dialog = document.createElement('dialog')
  dialog.className = 'session-ended'
  const { name = '', username, email } = session.currentUser ?? {}
  render(
    dialog,
    html`<form novalidate ${act('submit', submitPassword)}>
      <h2 class="card-title">${icon('lock')}انتهت جلسة العمل</h2>
      <p>${bidi(`ما كتبته ما زال هنا ولم يضع منه شيء. أدخل كلمة مرور ${name} للمتابعة من حيث توقفت، أو الجديدة إن غيّرها المدير.`)}</p>
      <input type="text" name="username" autocomplete="username" value="${username || email}" hidden>
      ${field(
        { id: 'session-password', label: 'كلمة المرور', required: true },
        html`<input type="password" class="input" id="session-password" name="password" autocomplete="current-password" required autofocus>`,
      )}
      <div class="session-refusal" role="alert"></div>
      <footer class="toolbar">
        <button type="submit" class="btn btn-primary">متابعة العمل</button>
        <button type="button" class="btn btn-quiet" ${act('click', leaveWithoutSaving)}>ترك ما كتبته والخروج</button>
      </footer>
    </form>`,
  )
  // Only its buttons may close the dialog. Browsers close it on repeated Escape despite `preventDefault`, so
  // it is reopened.
  dialog.addEventListener('cancel', (event) => event.preventDefault())
  dialog.addEventListener('close', () => dialog.showModal())
  addEventListener('keydown', stopKey, true)
  document.body.append(dialog)
  dialog.showModal()
  return { dialog, answered: Promise.withResolvers(), place }
}

/** Keeps keys from the page below, whose listeners would react even without the focus. */
function stopKey(event: KeyboardEvent): void {
  event.stopPropagation()
  if (event.key === 'Escape') event.preventDefault()
}

async function submitPassword({ currentTarget }: ActEvent<'submit'>): Promise<void> {
  const form = currentTarget as HTMLFormElement
  if (!checkFields(form)) return
  const { username, password } = readFields<{ username: string; password: string }>(form)
  const company = session.currentCompany
  const companyEmail = company?.slug || company?.email || ''
  const button = form.querySelector('[type=submit]') as HTMLButtonElement
  const answer = await submitWithButton(button, 'جارٍ التحقق...', () =>
    signIn({ companyEmail, username, password, rememberMe: false }),
  )
  if (!answer) return
  const refuse = (message: string) => {
    const place = form.querySelector('.session-refusal') as HTMLElement
    render(place, html`<p class="form-error">${bidi(message)}</p>`)
  }
  if (!answer.ok) return refuse(answer.message)
  if (!isOwnUser(answer.data.user)) {
    // End the session of the other user at once.
    const headers = { Authorization: `Bearer ${answer.data.token}` }
    void callApi('POST', 'auth/logout', undefined, undefined, headers)
    return refuse(OTHER_USER)
  }
  saveSession({ ...answer.data, company })
  resumeWork()
}

/** The user name may belong to another user by now, who must not see this page. */
const isOwnUser = (user: object | null): boolean =>
  (user as SessionDetails['user'] | null)?.id === session.currentUser?.id

const OTHER_USER =
  'اسم المستخدم هذا صار لمستخدم آخر، وكلمة المرور كلمته. سجّل الدخول باسمك الحالي في صفحة أخرى من هذا المتصفح لتتابع هنا من حيث توقفت.'

function resumeWork(): void {
  removeEventListener('keydown', stopKey, true)
  question?.dialog.remove()
  if (question?.place instanceof HTMLElement) question.place.focus()
  question?.answered.resolve()
  question = undefined
  for (const listener of signInListeners) listener()
}

/** After the reload, the page finds out who is signed in. */
const leaveWithoutSaving = () => leaveWithoutAsking(() => location.reload())

/** Also continues when the user signs in again on another page. */
export function watchSignIns(): void {
  onNewToken(async () => {
    if (!question) return
    const answer = await callApi<SessionDetails>('GET', 'auth/me')
    if (answer.ok && isOwnUser(answer.data.user)) resumeWork()
  })
}
