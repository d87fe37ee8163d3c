import type { PermissionKey } from '../../src/db/permissionCatalogue.ts'
import type { FormDialog, SubmitButton } from '../kit/index.ts'
import { hasPermission } from '../shell/session.ts'

/** The buttons of a form that posts what it saves, or keeps it as a draft. Who may not post is only offered the draft. */
export const postingButtons = (
  right: PermissionKey,
  post: SubmitButton,
  draft: SubmitButton,
): Pick<FormDialog<never, never>, 'submit' | 'others'> =>
  hasPermission(right) ? { submit: post, others: [draft] } : { submit: draft }

/**
 * What is posted can only be reversed, so a form that posts is not sent by a stray press of the Enter key: that takes
 * its button, or Ctrl+Enter, which every dialog knows. One that posts only some of what it saves says whether it would.
 */
export function postOnlyOnPurpose(form: HTMLFormElement, posts = () => true): void {
  form.addEventListener('keydown', (event) => {
    if (event.key === 'Enter' && event.target instanceof HTMLInputElement && posts()) event.preventDefault()
  })
}
