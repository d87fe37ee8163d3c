/** What is pasted reads as if it had been typed, in every field. Those for passwords stay, and the server reads them so. */
import { withoutMarks } from '../../core/text.ts'

// Before all others, so that nobody sees it with its marks.
if (typeof document !== 'undefined') addEventListener('input', readAsTyped, true)

function readAsTyped({ target }: Event): void {
  const isText = target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement
  if (!isText || target.type === 'password') return
  const { value, selectionStart: caret } = target
  const typed = withoutMarks(value)
  if (typed === value) return
  target.value = typed
  const place = withoutMarks(value.slice(0, caret ?? 0)).length
  if (caret !== null) target.setSelectionRange(place, place)
}
