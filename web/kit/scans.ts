/**
 * Recognises barcode scanners, which type a code like a keyboard, followed by Enter or Tab. They differ from
 * fast typists by their speed and by releasing each key at once.
 * The focused element gets a `scan` event. A listener that uses the code calls `preventDefault`; the final
 * Enter or Tab key then has no other effect.
 */

import { latinDigits } from '../../core/text.ts'
import { leadTo } from './fields.ts'
import { fieldAfter } from './focus.ts'

/** The longest average time per character of a slow scanner. Fast typists reach it in bursts. */
const SCANNER_MS = 60
/** The longest average time that a scanner holds a key. Fingers hold keys longer, even in bursts. */
const TOUCH_MS = 35
/** A longer pause ends the current sequence. */
const PAUSE_MS = 250
/** Shorter sequences are too short to be told from typing. */
const SHORTEST = 3
/**
 * Fields that may hold a scanned code. Amounts, dates and choices are restored to their value before the
 * scan.
 */
const TEXTS =
  ':is([type=text], [type=search], [type=tel], [type=email], [type=password]):not([inputmode=decimal]), textarea'
const AMOUNTS = 'input[inputmode=decimal], input[type=date]'
/** Fields in which a scanned code replaces the earlier one. */
const FOR_ONE_CODE = '[type=search], [data-scanned]'

declare global {
  interface HTMLElementEventMap {
    scan: CustomEvent<string>
  }
}

interface Run {
  code: string
  place: Element
  /** The number of characters typed into `place`. */
  here: number
  /** The value of `place` before them. */
  before: string
  from: number
  to: number
  /** When each held key was pressed, and for how long the released keys were held in total. */
  down: Map<string, number>
  heldMs: number
}

/** The sequence of characters typed without a pause. */
let run: Run | undefined

if (typeof document !== 'undefined') {
  addEventListener('keydown', follow, true)
  addEventListener('keyup', release, true)
  // A click starts something new elsewhere.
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
  // Shift belongs to capital letters in a code. Autofill sends key events without `key`.
  if (!key || key === 'Shift') return
  // Scanners never hold a key long enough to repeat.
  if (repeat) {
    forget()
    return
  }
  if (!run || timeStamp - run.to >= PAUSE_MS) run = begin(timeStamp)
  // If a dialog opens during a scan, its field gets the rest of the characters, and the event carries the
  // whole code.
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

/** The average time that a key of the sequence was held. */
function touchMs({ code, down, heldMs }: Run, now: number): number {
  return [...down.values()].reduce((sum, since) => sum + now - since, heldMs) / code.length
}

/**
 * Scanners send the keys of a Latin keyboard, so with an Arabic layout the letter comes from the key's
 * position.
 */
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
  // The user moved to a button before pressing Enter, so the key is meant for the button.
  if (here === 0 && place.matches('button')) return
  const isText = place.matches(TEXTS)
  const typed = heldBy(place)
  if (!isText) hold(place, before)
  const scan = new CustomEvent('scan', { bubbles: true, cancelable: true, detail: code })
  const isTaken = !hearerAt(place).dispatchEvent(scan)
  if (!isTaken && place.matches(FOR_ONE_CODE)) hold(place, code)
  // If no listener uses the code, a fast number was probably sent by another tool and is kept.
  const isAmount = place.matches(AMOUNTS)
  if (!isTaken && isAmount) hold(place, typed)
  // Otherwise Enter would press a button or submit the form, although the user has only scanned something.
  if (!isTaken && (isText || isAmount || event.key === 'Tab')) return
  event.preventDefault()
  event.stopPropagation()
}

/** After a click beside the fields of a dialog, the scan goes to its form. */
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

/** A scanned code ends with Enter, which must not submit the form but move to the next field. */
function goOn(event: KeyboardEvent): void {
  const { key, target, ctrlKey, metaKey, defaultPrevented } = event
  if (key !== 'Enter' || ctrlKey || metaKey || defaultPrevented) return
  if (!(target instanceof HTMLInputElement) || !target.matches('[data-scanned]')) return
  event.preventDefault()
  leadTo(fieldAfter(target))
}

/**
 * Passes codes scanned outside text fields, such as on an amount or a button, to the picker that searches for
 * records.
 */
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
