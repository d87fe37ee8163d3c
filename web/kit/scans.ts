/**
 * A scanner is a second keyboard that types a code and the Enter key, wherever its user is. It is known by its speed. The
 * field hears of it by a `scan` event, and whoever takes the code prevents its default: then the Enter key does nothing more.
 */

import { leadTo } from './fields.ts'
import { fieldAfter } from './focus.ts'

/** No hand types this fast on average. */
const HAND_MS = 50
/** After such a pause something else begins. */
const PAUSE_MS = 250
/** Of fewer characters nobody can tell. */
const SHORTEST = 3

export interface Scan {
  code: string
  /** What the field held before. */
  before: string
}

declare global {
  interface HTMLElementEventMap {
    scan: CustomEvent<Scan>
  }
}

/** What is being typed without a pause. */
let run: (Scan & { field: HTMLInputElement; from: number; to: number }) | undefined

if (typeof document !== 'undefined') {
  addEventListener('keydown', follow, true)
  document.addEventListener('keydown', goOn)
}

function follow(event: KeyboardEvent): void {
  const { key, target, timeStamp, ctrlKey, altKey, metaKey } = event
  // Codes may have capital letters.
  if (key === 'Shift') return
  const isWritten = key.length === 1 && !ctrlKey && !altKey && !metaKey
  if (key === 'Enter') passOn(event)
  if (!isWritten || !(target instanceof HTMLInputElement)) run = undefined
  else if (run?.field === target && timeStamp - run.to < PAUSE_MS) {
    run.code += key
    run.to = timeStamp
  } else run = { field: target, code: key, before: target.value, from: timeStamp, to: timeStamp }
}

function passOn(event: KeyboardEvent): void {
  if (!run || run.field !== event.target || run.code.length < SHORTEST) return
  const { field, code, before, from, to } = run
  if ((to - from) / (code.length - 1) > HAND_MS) return
  const scan = new CustomEvent('scan', { bubbles: true, cancelable: true, detail: { code, before } })
  if (field.dispatchEvent(scan)) return
  event.preventDefault()
  event.stopPropagation()
}

/** A form is not complete because a code has been scanned into it. */
function goOn(event: KeyboardEvent): void {
  const { key, target, ctrlKey, metaKey, defaultPrevented } = event
  if (key !== 'Enter' || ctrlKey || metaKey || defaultPrevented) return
  if (!(target instanceof HTMLInputElement) || !target.matches('[data-scanned]')) return
  event.preventDefault()
  leadTo(fieldAfter(target))
}

/** No amount is scanned: it stays as it was, and the code goes where somebody looks for records. */
export function passScans(
  within: HTMLElement,
  pickerFor: (field: HTMLElement) => { scan(code: string): void } | undefined,
): void {
  within.addEventListener('scan', (event) => {
    const field = event.target as HTMLInputElement
    const isMeant = field.inputMode !== 'decimal' || event.defaultPrevented
    const picker = isMeant ? undefined : pickerFor(field)
    if (!picker) return
    event.preventDefault()
    field.value = event.detail.before
    field.dispatchEvent(new Event('input', { bubbles: true }))
    field.select()
    picker.scan(event.detail.code)
  })
}
