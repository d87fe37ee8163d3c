/** What tables owe to texts and amounts of any length, whoever has drawn them. */
import { CODE } from './bidi.ts'

/** Texts up to this many letters stand in one column of words without looking odd. */
const SHORT = 14
/** A text as long as this has two lines, or `--lines` of them, and a longer one more, however much stands beside it. */
const TWO_LINES = 60
/** From here on a text is a note, which a list ends after some lines. */
const NOTE = 90

const CURRENCY = /(?<=^[(+-]*)[A-Z]{3}\u00a0/

/** Sees to the cells that have just been drawn into an element. */
export function fitCells(element: Element): void {
  for (const cell of element.querySelectorAll<HTMLElement>('.table td:not(.table-actions, [colspan])')) {
    if (cell.classList.contains('num')) setCurrencyApart(cell)
    else giveRoom(cell)
  }
}

/** The table would take the room for its amounts, which don't break, from the names, word by word. */
function giveRoom(cell: HTMLElement): void {
  const { length } = cell.textContent.trim()
  if (length <= SHORT || cell.querySelector('input, select, textarea')) return
  // Of several texts each has its own lines.
  const longest = Math.max(...textsOf(cell).map(({ data }) => data.trim().length))
  // On a phone, half of the window is left for what stands beside the text.
  cell.style.minInlineSize = `min(45vw, ${Math.min(longest, TWO_LINES)}em / 2 / var(--lines, 2) + 2em)`
  for (const badge of cell.querySelectorAll('.badge'))
    badge.classList.toggle('badge-long', badge.textContent.length > TWO_LINES / 2)
  if (length > NOTE) for (const text of textsOf(cell)) if (text.length > NOTE) shorten(text)
  for (const text of textsOf(cell)) keepCodes(text)
}

/** The number of a document is read in one piece, and apart from a Latin word behind it. */
function keepCodes(text: Text): void {
  const code = CODE.exec(text.data)
  if (!code || text.parentElement?.classList.contains('nowrap')) return
  const found = text.splitText(code.index)
  const rest = found.splitText(code[0].length)
  const whole = document.createElement('bdi')
  whole.className = 'nowrap'
  found.replaceWith(whole)
  whole.append(found)
  keepCodes(rest)
}

function shorten(text: Text): void {
  const note = document.createElement('span')
  note.className = 'cell-excerpt'
  note.title = text.data.trim()
  text.replaceWith(note)
  note.append(text)
}

/** In a narrow window, a column of amounts need not say in each row what it counts. */
function setCurrencyApart(cell: HTMLElement): void {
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
