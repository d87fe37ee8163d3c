import { hasArabicLetter, keepLatinNames, normalizeArabic } from '../../core/text.ts'
import { type Html, html } from './html.ts'

/** The texts of a row that a search compares, normalised. */
export interface Comparable {
  name: string
  /** Its code, barcode, telephone number and the like. */
  codes: readonly string[]
  /** Its name and note. */
  texts: string
  all: string
}

interface Named {
  name: string
  code?: string | null
  numbers?: readonly (string | null | undefined)[]
  note?: string | null
}

export function toComparable({ name, code, numbers = [], note }: Named): Comparable {
  const codes = [code, ...numbers].filter(Boolean).map(normalizeArabic)
  const normalizedName = normalizeArabic(name)
  const texts = `${normalizedName} ${normalizeArabic(note)}`
  return { name: normalizedName, codes, texts, all: [texts, ...codes].join(' ') }
}

/** The normalised words of a search. */
export function searchWords(query: string): string[] {
  return query.split(/\s+/).map(normalizeArabic).filter(Boolean)
}

/** The words of a search as one text, to compare it with whole names and codes. */
export const phraseOf = (words: readonly string[]): string => normalizeArabic(words.join(' '))

/**
 * The rank of a match, best first: 0 for its whole code, 1 for the start of a code or the name, 2 for a part
 * of the name, 3 if the words are scattered. Null if a word is missing.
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

const latinWords = (text: string): readonly string[] => text.match(/[a-z\d]+(?:[-.,/][a-z\d]+)*/g) ?? []

/**
 * Whether a search can mean this row. Latin words and numbers are sizes, models or codes, so they have to be whole words of
 * its name or note: "L" does not mean "XL", nor "4" "42". With `findsPartsOfNumbers`, the end of a telephone number is
 * enough if nothing else was typed.
 */
export function canMean(row: Comparable, words: readonly string[], findsPartsOfNumbers: boolean): boolean {
  const typed = latinWords(words.join(' '))
  if (typed.length === 0) return true
  const own = latinWords(row.texts)
  if (typed.every((word) => own.includes(word))) return true
  const [number = '', ...others] = words
  const isNumber = others.length === 0 && /^[^a-z]+$/.test(number)
  return findsPartsOfNumbers && isNumber && row.codes.some((code) => code.includes(number))
}

/** A text in which the matches of the words are marked, regardless of their spelling. */
export function highlight(text: string, words: readonly string[]): Html {
  const letters = [...keepLatinNames(text)]
  const marked = markedLetters(letters, words)
  const pieces: Html[] = []
  for (let start = 0, end = 0; start < letters.length; start = end) {
    while (end < letters.length && marked[end] === marked[start]) end++
    const piece = letters.slice(start, end).join('')
    pieces.push(marked[start] ? html`<mark>${piece}</mark>` : html`${piece}`)
  }
  return html`${pieces}`
}

/**
 * Normalising drops and merges letters, so each normalised character remembers the position of its letter.
 */
function markedLetters(letters: readonly string[], words: readonly string[]): boolean[] {
  let compared = ''
  const origins: number[] = []
  const isDigit = (letter = '') => /\p{Nd}/u.test(letter)
  letters.forEach((letter, i) => {
    const next = letters[i + 1]
    const isDropped = isDigit(letters[i - 1]) && (isDigit(next) || hasArabicLetter(next ?? ''))
    const form = /\s/.test(letter) ? (isDropped ? '' : ' ') : normalizeArabic(letter)
    compared += form
    for (let n = 0; n < form.length; n++) origins.push(i)
  })
  const marked = letters.map(() => false)
  for (const word of words)
    for (let at = compared.indexOf(word); at >= 0; at = compared.indexOf(word, at + word.length))
      marked.fill(true, origins[at], origins[at + word.length] ?? letters.length)
  return marked
}
