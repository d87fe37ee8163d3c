/**
 * Adjusts table cells after drawing, so that long texts get room, codes don't break and amounts stay
 * readable.
 */

/** Texts up to this length fit a column without a minimum width. */
const SHORT_TEXT_LENGTH = 14
/**
 * A column is made wide enough for its texts to fit on two lines, or on as many as `--lines` says, but no
 * wider than a text of this length needs.
 */
const TWO_LINE_LENGTH = 60
/** Texts up to this length always fit on two lines, because one that takes three makes its row higher. */
const NAME_LENGTH = 30
/** A text longer than this is a note, which the style sheet cuts off after some lines. */
const NOTE_LENGTH = 90

/**
 * A code such as INV-2026-0016, which would otherwise break at its hyphens. Longer codes may break, because
 * narrow columns lack the room. It is never only the beginning of a code such as AB-12/45, whose end would then move to
 * its other side.
 */
export const DOCUMENT_CODE = /(?<![\w-])((?=[\w-]{3,24}(?![\w-]))[A-Z]+(?:-[A-Z\d]+)+)(?![\w-]|[./]\w)/

const CURRENCY = /(?<=^[(+-]*)[A-Z]{3}\u00a0/

export function fitCells(element: Element): void {
  for (const cell of element.querySelectorAll<HTMLElement>('.table td:not(.table-actions, [colspan])')) {
    if (cell.classList.contains('num')) wrapCurrency(cell)
    else setMinWidth(cell)
  }
}

/**
 * Sets a minimum width. Amounts don't break, so the browser would otherwise squeeze the names beside them to
 * one word per line.
 */
function setMinWidth(cell: HTMLElement): void {
  const { length } = cell.textContent.trim()
  if (length <= SHORT_TEXT_LENGTH || cell.querySelector('input, select, textarea')) return
  // A cell may hold several texts, each on lines of its own.
  const longest = Math.max(...textsOf(cell).map(({ data }) => data.trim().length))
  // On a phone, leave half of the window to the other columns.
  const width = `max(${Math.min(longest, TWO_LINE_LENGTH)}em / var(--lines, 2), ${Math.min(longest, NAME_LENGTH)}em / 2)`
  cell.style.minInlineSize = `min(45vw, ${width} / 2 + 2em)`
  for (const badge of cell.querySelectorAll('.badge'))
    badge.classList.toggle('badge-long', badge.textContent.length > TWO_LINE_LENGTH / 2)
  if (length > NOTE_LENGTH) for (const text of textsOf(cell)) if (text.length > NOTE_LENGTH) wrapExcerpt(text)
  for (const text of textsOf(cell)) wrapCodes(text)
}

/** Keeps a document's number on one line, and isolates it from a Latin word that follows. */
function wrapCodes(text: Text): void {
  const code = DOCUMENT_CODE.exec(text.data)
  if (!code || text.parentElement?.classList.contains('nowrap')) return
  const found = text.splitText(code.index)
  const rest = found.splitText(code[0].length)
  const whole = document.createElement('bdi')
  whole.className = 'nowrap'
  found.replaceWith(whole)
  whole.append(found)
  wrapCodes(rest)
}

function wrapExcerpt(text: Text): void {
  const note = document.createElement('span')
  note.className = 'cell-excerpt'
  note.title = text.data.trim()
  text.replaceWith(note)
  note.append(text)
}

/** Wraps the currency in an element of its own, which the style sheet hides in narrow windows. */
function wrapCurrency(cell: HTMLElement): void {
  for (const text of textsOf(cell)) {
    const code = CURRENCY.exec(text.data)
    if (!code) continue
    const rest = text.splitText(code.index)
    const currency = document.createElement('span')
    currency.className = 'cell-currency'
    currency.textContent = code[0]
    rest.replaceData(0, code[0].length, '')
    rest.before(currency)
  }
}

function textsOf(cell: HTMLElement): Text[] {
  const walker = document.createTreeWalker(cell, NodeFilter.SHOW_TEXT)
  const texts: Text[] = []
  while (walker.nextNode()) texts.push(walker.currentNode as Text)
  return texts
}
