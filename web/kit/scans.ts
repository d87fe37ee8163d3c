/**
 * Recognises barcode scanners, which type a code like a keyboard, followed by Enter or Tab. They differ from
 * fast typists by their speed and by releasing each key at once.
 * The focused element gets a `scan` event. A listener that uses the code calls `preventDefault`; the final
 * Enter or Tab key then has no other effect.
 */

import { latinDigits } from '../../core/text.ts'
import { focusAndSelect } from './fields.ts'
import { fieldAfter } from './focus.ts'

/** The longest average time per character of a slow scanner. Fast typists reach it in bursts. */
const MAX_MS_PER_CHARACTER = 60
/** The longest average time that a scanner holds a key. Fingers hold keys longer, even in bursts. */
const MAX_KEY_HOLD_MS = 35
/** A longer pause ends the current sequence, unless the computer has paused during a scan. */
const PAUSE_MS = 250
const LONGEST_COMPUTER_PAUSE_MS = 2000
/**
 * This long after each character, a timer tells who pauses. If the page is only busy, it runs at most
 * `MAX_TIMER_DELAY_MS` late; after a pause of the computer, it runs later.
 */
export const PAUSE_CHECK_MS = 125
const MAX_TIMER_DELAY_MS = 100
/** After a pause of the computer, a scanner sends its next key this soon. Fingers take longer. */
const MAX_RESUMING_MS = 150
/** Shorter sequences are too short to be told from typing. */
const MIN_CODE_LENGTH = 3
/**
 * Fields that may hold a scanned code. Amounts, dates and choices are restored to their value before the
 * scan.
 */
const TEXT_FIELDS =
  'input:is(:not([type]), [type=text], [type=search], [type=tel], [type=email], [type=password]):not([inputmode=decimal]), textarea'
const AMOUNT_FIELDS = 'input[inputmode=decimal], input[type=date]'
/** Fields in which a scanned code replaces the earlier one. */
const CODE_FIELDS = '[type=search], [data-scanned]'

declare global {
  interface HTMLElementEventMap {
    scan: CustomEvent<string>
  }
}

interface KeySequence {
  code: string
  place: Element
  /** The number of characters typed into `place`. */
  here: number
  /** The value of `place` before them. */
  before: string
  /** The times of the first and the last character. */
  from: number
  to: number
  /** When each held key was pressed, and for how long the released keys were held in total. */
  down: Map<string, number>
  heldMs: number
  /** When the last key was released. */
  released: number
  /** When the page ran again after the last character: 0 if it never paused, infinite if it has not run yet. */
  runningSince: number
  /** How often the computer has paused between two keys. These intervals are left out of the times. */
  pauses: number
}

/** The characters typed since the last pause. */
let sequence: KeySequence | undefined

let valueBefore = ''

/** For listeners of `scan`: the value of the focused field before the scanner has typed into it. */
export const valueBeforeScan = (): string => valueBefore

if (typeof document !== 'undefined') {
  addEventListener('keydown', trackKeyDown, true)
  addEventListener('keyup', trackKeyUp, true)
  // After a click the user types somewhere else.
  addEventListener('pointerdown', resetSequence, true)
  document.addEventListener('keydown', moveToNextField)
}

function resetSequence(): void {
  sequence = undefined
}

function trackKeyUp({ code, timeStamp }: KeyboardEvent): void {
  const since = sequence?.down.get(code)
  if (!sequence || since === undefined) return
  sequence.heldMs += timeStamp - since
  sequence.released = timeStamp
  sequence.down.delete(code)
}

function trackKeyDown(event: KeyboardEvent): void {
  const { key, code, target, timeStamp, repeat, ctrlKey, altKey, metaKey } = event
  // Shift belongs to capital letters in a code. Autofill sends key events without `key`.
  if (!key || key === 'Shift') return
  // Scanners release each key at once. A repeated key comes from a finger, or from a computer that paused before the release,
  // so it is not part of a code.
  if (repeat) return
  if (!sequence || timeStamp - sequence.to >= PAUSE_MS)
    sequence = withoutPause(sequence, timeStamp) ?? startSequence(timeStamp)
  // If a dialog opens during a scan, its field gets the rest of the characters, and the event carries the
  // whole code.
  if (target instanceof Element && sequence.place !== target)
    Object.assign(sequence, { place: target, here: 0, before: valueIn(target) })
  if (key === 'Enter' || key === 'Tab') dispatchScan(event, sequence)
  const letter = ctrlKey || altKey || metaKey ? '' : scannedLetter(event)
  sequence = letter
    ? {
        ...sequence,
        here: sequence.here + 1,
        code: sequence.code + letter,
        to: timeStamp,
        runningSince: Infinity,
      }
    : undefined
  if (!sequence) return
  sequence.down.set(code, timeStamp)
  watchForPause(sequence)
}

function watchForPause(typing: KeySequence): void {
  const due = performance.now() + PAUSE_CHECK_MS
  setTimeout(() => {
    const now = performance.now()
    typing.runningSince = now - due < MAX_TIMER_DELAY_MS ? 0 : now
  }, PAUSE_CHECK_MS)
}

const startSequence = (from: number): KeySequence => ({
  place: document.body,
  here: 0,
  code: '',
  before: '',
  from,
  to: from,
  down: new Map(),
  heldMs: 0,
  released: from,
  runningSince: Infinity,
  pauses: 0,
})

/**
 * Leaves a pause of the computer out of the times of a scan, so that the code stays whole. Returns undefined if a
 * person has typed the sequence. A scanner releases the last key at once, or presses the next key at once if the
 * computer paused before the release. Fingers do neither, but keyboards on a touch screen do.
 */
function withoutPause(typing: KeySequence | undefined, now: number): KeySequence | undefined {
  if (!typing || now - typing.runningSince > MAX_RESUMING_MS) return undefined
  const { code, from, to, heldMs, released } = typing
  const pauseMs = now - to
  const lastHeldMs = released - to
  if (pauseMs > LONGEST_COMPUTER_PAUSE_MS) return undefined
  if (Math.min(lastHeldMs, pauseMs - lastHeldMs) > MAX_KEY_HOLD_MS) return undefined
  const pauses = typing.pauses + 1
  // On a slow tablet, the page can be busy after each digit that is touched. A scan also has keys without a pause.
  if (code.length > 1 && code.length === pauses) return undefined
  const scan = { ...typing, from: from + pauseMs, heldMs: heldMs - lastHeldMs, pauses }
  return isScannerSpeed(scan, now) ? scan : undefined
}

const isScannerSpeed = (typing: KeySequence, now: number): boolean =>
  now - typing.from <= (typing.code.length - typing.pauses) * MAX_MS_PER_CHARACTER &&
  averageHoldMs(typing, now) <= MAX_KEY_HOLD_MS

/** The average time that a key of the sequence was held. */
function averageHoldMs({ code, down, heldMs }: KeySequence, now: number): number {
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

const valueIn = (place: Element): string => ('value' in place ? String(place.value) : '')

function dispatchScan(event: KeyboardEvent, typing: KeySequence): void {
  const { place, here, code, before } = typing
  if (code.length < MIN_CODE_LENGTH || !isScannerSpeed(typing, event.timeStamp)) return
  // The user moved to a button before pressing Enter, so the key is meant for the button.
  if (here === 0 && place.matches('button')) return
  const isText = place.matches(TEXT_FIELDS)
  const typed = valueIn(place)
  if (!isText) setValue(place, before)
  valueBefore = before
  const scan = new CustomEvent('scan', { bubbles: true, cancelable: true, detail: code })
  const isHandled = !scanTargetAt(place).dispatchEvent(scan)
  if (!isHandled && place.matches(CODE_FIELDS)) setValue(place, code)
  // If no listener uses the code, a fast number was probably sent by another tool and is kept.
  const isAmount = place.matches(AMOUNT_FIELDS)
  if (!isHandled && isAmount) setValue(place, typed)
  if (!isHandled && (isText || isAmount || event.key === 'Tab')) return
  // Enter would press a button or submit the form, although the user has only scanned something.
  event.preventDefault()
  event.stopPropagation()
}

/** After a click beside the fields of a dialog, the scan goes to its form. */
function scanTargetAt(place: Element): Element {
  const form = document.querySelector('.modal-content > form')
  return form && place.contains(form) ? form : place
}

function setValue(place: Element, value: string): void {
  if (valueIn(place) === value) return
  Object.assign(place, { value })
  for (const type of ['input', 'change']) place.dispatchEvent(new Event(type, { bubbles: true }))
  if (place instanceof HTMLInputElement) place.select()
}

/** A scanned code ends with Enter, which must not submit the form but move to the next field. */
function moveToNextField(event: KeyboardEvent): void {
  const { key, target, ctrlKey, metaKey, defaultPrevented } = event
  if (key !== 'Enter' || ctrlKey || metaKey || defaultPrevented) return
  if (!(target instanceof HTMLInputElement) || !target.matches('[data-scanned]')) return
  event.preventDefault()
  focusAndSelect(fieldAfter(target))
}

/**
 * Passes codes scanned outside text fields, such as on an amount or a button, to the picker that searches for
 * records.
 */
export function forwardScans(
  within: HTMLElement,
  pickerFor: (place: HTMLElement) => { scan(code: string): void } | undefined,
): void {
  within.addEventListener('scan', (event) => {
    const place = event.target as HTMLElement
    if (place.matches(TEXT_FIELDS) || event.defaultPrevented) return
    event.preventDefault()
    pickerFor(place)?.scan(event.detail)
  })
}
