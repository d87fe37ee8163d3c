/** Runs work that can take minutes: disables its button, shows the progress in a box, and then the result. */
import type { BackupProgress } from '../../../../src/backup/stages.ts'
import {
  type Answer,
  bidi,
  type Failure,
  type Html,
  html,
  notice,
  refused,
  render,
  runWithBusyButton,
  showToast,
} from '../../../kit/index.ts'

const PROGRESS_INTERVAL_MS = 1000

export interface LongWork<T> {
  button: HTMLButtonElement
  busyLabel: string
  box: HTMLElement
  /** Shown until the server reports progress. */
  meanwhile?: string
  /** Returns undefined if the user has cancelled. */
  work(): Promise<Answer<T> | undefined>
  done: { toast: string; text(result: T): Html }
  failed: {
    title: string
    /** Shown if the error has no message. */
    reason: string
    /**
     * Assures the user that the data is unchanged. Not shown for errors with a code, for which that is false or
     * unknown.
     */
    reassurance?: string
  }
}

/** Returns the result, or undefined after a failure or cancellation. */
export async function runBusy<T>(long: LongWork<T>): Promise<T | undefined> {
  const { button, busyLabel, box, meanwhile, work, done, failed } = long
  const answer = await runWithBusyButton(button, busyLabel, () => withProgress(box, meanwhile, work))
  if (!answer) {
    box.hidden = true
    return undefined
  }
  if (answer.ok) {
    show(box, notice('success', 'check', done.text(answer.data)))
    showToast(done.toast, 'success')
    return answer.data
  }
  const reason = answer.message || failed.reason
  const reassurance = !answer.code && failed.reassurance
  show(
    box,
    notice(
      'danger',
      'warning',
      html`<strong>${failed.title}</strong><p>${bidi(reason)}</p>${reassurance && html`<p>${reassurance}</p>`}`,
    ),
  )
  showToast(reason, 'error')
  return undefined
}

/** Shows the server's progress in a box until the work is done. */
export async function withProgress<T extends Answer<unknown> | undefined>(
  box: HTMLElement,
  text: string | undefined,
  work: () => Promise<T>,
): Promise<T | Failure> {
  let isOver = false
  if (text) show(box, notice('info', 'history', html`${text}`))
  else box.hidden = true
  void showProgress(box, () => isOver)
  try {
    return await work()
  } catch (error) {
    console.error(error)
    return refused((error as Error).message, 'NO_ANSWER')
  } finally {
    isOver = true
  }
}

async function showProgress(box: HTMLElement, isOver: () => boolean): Promise<void> {
  while (!isOver()) {
    await new Promise((resolve) => setTimeout(resolve, PROGRESS_INTERVAL_MS))
    const progress = isOver() ? null : await askProgress()
    if (progress && !isOver()) show(box, notice('info', 'history', progressText(progress)))
  }
}

/**
 * Uses `fetch` directly, because a restore ends the session: `callApi` would then leave the page and lose the result.
 */
async function askProgress(): Promise<BackupProgress | null> {
  try {
    const answer = await fetch('/api/storage/progress')
    return answer.ok ? (await answer.json()).data : null
  } catch {
    return null
  }
}

const progressText = ({ label, percent }: BackupProgress): Html =>
  html`<label class="work-progress"><span>${label}</span><b class="num">${percent}%</b
    ><progress max="100" value="${percent}"></progress></label>`

export function show(box: HTMLElement, content: Html): void {
  render(box, content)
  box.hidden = false
}
