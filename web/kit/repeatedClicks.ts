/**
 * Makes a double click or a held key count once. After the first click the list may already be redrawn, and
 * the second would hit another record's button.
 */

const CONTROL = 'a, button, input, select, textarea, label, summary, [data-act-click]'

/** The control hit by the first click of a series at one place. */
let firstHit: EventTarget | null = null

if (typeof document !== 'undefined') {
  for (const part of ['mousedown', 'mouseup', 'click'] as const)
    addEventListener(part, dropRepeatedClick, true)
  addEventListener('keydown', dropRepeatedKey, true)
}

/** Clicks sent by scripts or the browser itself have no click count and pass. */
function dropRepeatedClick(event: MouseEvent): void {
  const { type, detail, target } = event
  const hit = controlAt(target)
  if (detail > 1 && !isIntendedRepeat(hit)) suppress(event)
  else if (detail === 1 && type === 'mousedown') firstHit = hit
}

/**
 * Whether a repeated click is intended. Buttons such as "add line" may be clicked fast, but buttons in a row
 * act once. Column headings are redrawn with their list, so any heading counts as the same one: each click
 * reverses the order.
 */
const isIntendedRepeat = (hit: EventTarget | null): boolean =>
  isOfHead(hit) ? isOfHead(firstHit) : hit === firstHit && !isOfRecord(hit)

const isOfHead = (hit: EventTarget | null): boolean => hit instanceof Element && hit.closest('th') !== null

const isOfRecord = (hit: EventTarget | null): boolean =>
  hit instanceof HTMLButtonElement && hit.closest('tr, li') !== null

function controlAt(target: EventTarget | null): EventTarget | null {
  const control = target instanceof Element && target.closest(CONTROL)
  return (control instanceof HTMLLabelElement && control.control) || control || target
}

/** Only typing may repeat: line breaks in a textarea, and blanks. */
function dropRepeatedKey(event: KeyboardEvent): void {
  const { key, repeat, target, ctrlKey, metaKey } = event
  const isPress = key === 'Enter' || (key === ' ' && target instanceof HTMLButtonElement)
  const isWriting = target instanceof HTMLTextAreaElement && !ctrlKey && !metaKey
  if (repeat && isPress && !isWriting) suppress(event)
}

function suppress(event: Event): void {
  event.preventDefault()
  event.stopPropagation()
}
