/**
 * A scanner is a second keyboard that types a code and the Enter or Tab key, wherever its user is. It is known by its speed,
 * and by letting go of each key at once.
 * The place where he is hears of it by a `scan` event, and whoever takes the code prevents its default: then that key does
 * nothing more.
 */

import { latinDigits } from '../../core/text.ts'
import { leadTo } from './fields.ts'
import { fieldAfter } from './focus.ts'

/** Slow scanners type this fast on average. So do practised hands in a burst. */
const SCANNER_MS = 60
/** But no finger leaves a key so soon: in a burst the next one is down by then. */
const TOUCH_MS = 35
/** After such a pause something else begins. */
const PAUSE_MS = 250
/** Of fewer characters nobody can tell. */
const SHORTEST = 3
/** Where a code can be meant to stand. No amount, day or choice is scanned: that stays as it was. */
const TEXTS =
  ':is([type=text], [type=search], [type=tel], [type=email], [type=password]):not([inputmode=decimal]), textarea'
const AMOUNTS = 'input[inputmode=decimal], input[type=date]'
/** A code takes the place of the one before it. */
const FOR_ONE_CODE = '[type=search], [data-scanned]'

declare global {
  interface HTMLElementEventMap {
    scan: CustomEvent<string>
  }
}

interface Run {
  code: string
  place: Element
  /** How much of the code has been typed there. */
  here: number
  /** What the place held before. */
  before: string
  from: number
  to: number
  /** Since when keys are down, and how long those have been that are up again. */
  down: Map<string, number>
  heldMs: number
}

/** What is being typed without a pause. */
let run: Run | undefined

if (typeof document !== 'undefined') {
  addEventListener('keydown', follow, true)
  addEventListener('keyup', release, true)
  // Whoever goes elsewhere by mouse begins something else there.
  addEventListener('pointerdown', forget, true)
  document.addEventListener('keydown', goOn)
}

function forget(): void {
  run = undefined
}

function release({ code, timeStamp }: KeyboardEvent): void {
  const since = run?.down.get(code)
  if (!run || since === undefined) return
  run.heldMs += timeStamp - since
  run.down.delete(code)
}

function follow(event: KeyboardEvent): void {
  const { key, code, target, timeStamp, repeat, ctrlKey, altKey, metaKey } = event
  // Codes may have capital letters. What the browser fills in by itself comes with a key that has no name.
  if (!key || key === 'Shift') return
  // Only a finger stays on a key.
  if (repeat) {
    forget()
    return
  }
  if (!run || timeStamp - run.to >= PAUSE_MS) run = begin(timeStamp)
  // A dialog that opens under a scanner gets the rest of the code, and is told all of it.
  if (target instanceof Element && run.place !== target)
    Object.assign(run, { place: target, here: 0, before: heldBy(target) })
  if (key === 'Enter' || key === 'Tab') passOn(event, run)
  const letter = ctrlKey || altKey || metaKey ? '' : scannedLetter(event)
  run = letter ? { ...run, here: run.here + 1, code: run.code + letter, to: timeStamp } : undefined
  run?.down.set(code, timeStamp)
}

const begin = (from: number): Run => ({
  place: document.body,
  here: 0,
  code: '',
  before: '',
  from,
  to: from,
  down: new Map(),
  heldMs: 0,
})

/** How long each key of a run has been down on average. */
function touchMs({ code, down, heldMs }: Run, now: number): number {
  return [...down.values()].reduce((sum, since) => sum + now - since, heldMs) / code.length
}

/** A scanner presses the keys of a Latin keyboard, whatever is written on those of its user. Other keys have Latin names. */
function scannedLetter({ key, code, shiftKey }: KeyboardEvent): string {
  const [, letter] = (/[\u0621-\u064A]/.test(key) && /^Key([A-Z])$/.exec(code)) || []
  if (letter) return shiftKey ? letter : letter.toLowerCase()
  return key.length === 1 ? latinDigits(key) : ''
}

const heldBy = (place: Element): string => ('value' in place ? String(place.value) : '')

function passOn(event: KeyboardEvent, typing: Run): void {
  const { place, here, code, before, from } = typing
  if (code.length < SHORTEST || (event.timeStamp - from) / code.length > SCANNER_MS) return
  if (touchMs(typing, event.timeStamp) > TOUCH_MS) return
  // Whoever has gone on to a button means to press it.
  if (here === 0 && place.matches('button')) return
  const isText = place.matches(TEXTS)
  const typed = heldBy(place)
  if (!isText) hold(place, before)
  const scan = new CustomEvent('scan', { bubbles: true, cancelable: true, detail: code })
  const isTaken = !hearerAt(place).dispatchEvent(scan)
  if (!isTaken && place.matches(FOR_ONE_CODE)) hold(place, code)
  // Where no codes are looked for, an amount may have come from somebody's other tools.
  const isAmount = place.matches(AMOUNTS)
  if (!isTaken && isAmount) hold(place, typed)
  // A button would be pressed, and a form sent, by somebody who has only scanned something.
  if (!isTaken && (isText || isAmount || event.key === 'Tab')) return
  event.preventDefault()
  event.stopPropagation()
}

/** Whoever has clicked beside all fields of a dialog is still in its form. */
function hearerAt(place: Element): Element {
  const form = document.querySelector('.modal-content > form')
  return form && place.contains(form) ? form : place
}

function hold(place: Element, value: string): void {
  if (heldBy(place) === value) return
  Object.assign(place, { value })
  for (const type of ['input', 'change']) place.dispatchEvent(new Event(type, { bubbles: true }))
  if (place instanceof HTMLInputElement) place.select()
}

/** A form is not complete because a code has been scanned into it. */
function goOn(event: KeyboardEvent): void {
  const { key, target, ctrlKey, metaKey, defaultPrevented } = event
  if (key !== 'Enter' || ctrlKey || metaKey || defaultPrevented) return
  if (!(target instanceof HTMLInputElement) || !target.matches('[data-scanned]')) return
  event.preventDefault()
  leadTo(fieldAfter(target))
}

/** What is scanned where it can't be meant to stand goes where somebody looks for records. */
export function passScans(
  within: HTMLElement,
  pickerFor: (place: HTMLElement) => { scan(code: string): void } | undefined,
): void {
  within.addEventListener('scan', (event) => {
    const place = event.target as HTMLElement
    if (place.matches(TEXTS) || event.defaultPrevented) return
    event.preventDefault()
    pickerFor(place)?.scan(event.detail)
  })
}
