/**
 * One press does one thing. The second half of a double click, and a key that is held down, are meant for what the first
 * press has hit: by then a quick server has drawn the list anew, and another record's button lies there.
 */

const CONTROL = 'a, button, input, select, textarea, label, summary, [data-act-click]'

/** What the first of several clicks has hit that follow each other at one place. */
let first: EventTarget | null = null

if (typeof document !== 'undefined') {
  for (const part of ['mousedown', 'mouseup', 'click'] as const) addEventListener(part, keepToFirst, true)
  addEventListener('keydown', dropRepeated, true)
}

/** Clicks that the browser or a script makes by itself count as none, and go on. */
function keepToFirst(event: MouseEvent): void {
  const { type, detail, target } = event
  const hit = controlAt(target)
  if (detail > 1 && !isMeantAgain(hit)) drop(event)
  else if (detail === 1 && type === 'mousedown') first = hit
}

/**
 * Whoever adds lines may press as fast as he likes. What is done with a record is done once, however quickly it is over. The
 * head of a column, which is drawn anew with its list, orders that the other way round.
 */
const isMeantAgain = (hit: EventTarget | null): boolean =>
  isOfHead(hit) ? isOfHead(first) : hit === first && !isOfRecord(hit)

const isOfHead = (hit: EventTarget | null): boolean => hit instanceof Element && hit.closest('th') !== null

const isOfRecord = (hit: EventTarget | null): boolean =>
  hit instanceof HTMLButtonElement && hit.closest('tr, li') !== null

function controlAt(target: EventTarget | null): EventTarget | null {
  const control = target instanceof Element && target.closest(CONTROL)
  return (control instanceof HTMLLabelElement && control.control) || control || target
}

/** Only what is written goes on: lines in a field of several, and blanks. */
function dropRepeated(event: KeyboardEvent): void {
  const { key, repeat, target, ctrlKey, metaKey } = event
  const isPress = key === 'Enter' || (key === ' ' && target instanceof HTMLButtonElement)
  const isWriting = target instanceof HTMLTextAreaElement && !ctrlKey && !metaKey
  if (repeat && isPress && !isWriting) drop(event)
}

function drop(event: Event): void {
  event.preventDefault()
  event.stopPropagation()
}
