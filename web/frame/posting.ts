import type { PermissionKey } from '../../src/db/permissionCatalogue.ts'
import type { FormDialog, SubmitButton } from '../kit/index.ts'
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
 * Prevents Enter from submitting a form that posts, because a posted document can only be reversed. The user
 * must press the button or Ctrl+Enter. `posts` tells whether the form would post with its current values.
 */
export function preventPostingByEnter(form: HTMLFormElement, posts = () => true): void {
  form.addEventListener('keydown', (event) => {
    if (event.key === 'Enter' && event.target instanceof HTMLInputElement && posts()) event.preventDefault()
  })
}
