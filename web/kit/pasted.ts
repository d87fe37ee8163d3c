/**
 * Removes invisible direction marks from pasted text in every field except passwords, whose marks the server
 * removes.
 */
import { withoutDirectionMarks } from '../../core/text.ts'

// In the capture phase, so that all other listeners see the cleaned value.
if (typeof document !== 'undefined') addEventListener('input', removeMarks, true)

function removeMarks({ target }: Event): void {
  const isText = target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement
  if (!isText || target.type === 'password') return
  const { value, selectionStart: caret } = target
  const typed = withoutDirectionMarks(value)
  if (typed === value) return
  target.value = typed
  const position = withoutDirectionMarks(value.slice(0, caret ?? 0)).length
  if (caret !== null) target.setSelectionRange(position, position)
}
