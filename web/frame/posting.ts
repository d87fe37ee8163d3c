import type { PermissionKey } from '../../src/db/permissionCatalogue.ts'
import { type FormDialog, type SubmitButton, showDialogToast } from '../kit/index.ts'
import { hasPermission } from '../shell/session.ts'

/**
 * The buttons of a form that can post or save a draft. Users without the right to post get only the draft.
 */
export const postingButtons = (
  right: PermissionKey,
  post: SubmitButton,
  draft: SubmitButton,
): Pick<FormDialog<never, never>, 'submit' | 'others'> =>
  hasPermission(right) ? { submit: post, others: [draft] } : { submit: draft }

/**
 * Prevents Enter from submitting a form that posts, because a posted document can only be reversed, or one whose later fields
 * have initial values that the user has not seen yet. He must press the button or Ctrl+Enter, and is told so once.
 */
export function preventPostingByEnter(form: HTMLFormElement): void {
  let isTold = false
  form.addEventListener('keydown', (event) => {
    const { key, target, defaultPrevented } = event
    if (key !== 'Enter' || defaultPrevented || !(target instanceof HTMLInputElement)) return
    // Enter moves on from there, see `kit/scans.ts`.
    if (target.matches('[data-scanned]')) return
    event.preventDefault()
    if (!isTold) showDialogToast('للحفظ اضغط الزر أو Ctrl+Enter.', target)
    isTold = true
  })
}
