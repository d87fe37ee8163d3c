import { normalizeArabic } from '../../core/text.ts'
import { type Html, html } from './html.ts'

/** What a search looks at, in the form in which texts are compared. */
export interface Comparable {
  name: string
  /** Its code, and the other numbers that are its own. */
  codes: readonly string[]
  all: string
}

interface Named {
  name: string
  code?: string | null
  numbers?: readonly (string | null | undefined)[]
  note?: string | null
}

export function comparable({ name, code, numbers = [], note }: Named): Comparable {
  const codes = [code, ...numbers].filter(Boolean).map(normalizeArabic)
  const [called, noted] = [name, note].map(normalizeArabic)
  return { name: called ?? '', codes, all: [called, ...codes, noted].join(' ') }
}

/** The words of a search, in the same form. */
export function searchWords(query: string): string[] {
  return query.split(/\s+/).map(normalizeArabic).filter(Boolean)
}

/** The words of a search as one text, to be compared with whole names and codes. */
export const phraseOf = (words: readonly string[]): string => normalizeArabic(words.join(' '))

/**
 * How well a row fits, the best being 0: its code, the start of its code or name, a piece of its name, and last
 * what has all the words somewhere. Null when a word is missing.
 */
export function matchRank(row: Comparable, words: readonly string[]): number | null {
  if (words.length === 0) return 0
  const { name, codes, all } = row
  if (!words.every((word) => all.includes(word))) return null
  const query = phraseOf(words)
  if (codes.includes(query)) return 0
  if (name.startsWith(query) || codes.some((code) => code.startsWith(query))) return 1
  return name.includes(query) ? 2 : 3
}

/** A text with each place marked where one of the words stands, however its letters are written there. */
export function highlight(text: string, words: readonly string[]): Html {
  const letters = [...text]
  const marked = markedLetters(letters, words)
  const pieces: Html[] = []
  for (let start = 0, end = 0; start < letters.length; start = end) {
    while (end < letters.length && marked[end] === marked[start]) end++
    const piece = letters.slice(start, end).join('')
    pieces.push(marked[start] ? html`<mark>${piece}</mark>` : html`${piece}`)
  }
  return html`${pieces}`
}

/** Comparing drops vowel signs, so each compared character remembers the letter that it comes from. */
function markedLetters(letters: readonly string[], words: readonly string[]): boolean[] {
  let compared = ''
  const origins: number[] = []
  const isDigit = (letter = '') => /\p{Nd}/u.test(letter)
  letters.forEach((letter, i) => {
    const isInNumber = isDigit(letters[i - 1]) && isDigit(letters[i + 1])
    const form = /\s/.test(letter) ? (isInNumber ? '' : ' ') : normalizeArabic(letter)
    compared += form
    for (let n = 0; n < form.length; n++) origins.push(i)
  })
  const marked = letters.map(() => false)
  for (const word of words)
    for (let at = compared.indexOf(word); at >= 0; at = compared.indexOf(word, at + word.length))
      marked.fill(true, origins[at], origins[at + word.length] ?? letters.length)
  return marked
}
