import {
  hasArabicLetter,
  joinNumbers,
  keepLatinNames,
  normalizeArabic,
  normalizeWords,
} from '../../core/text.ts'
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
  const codes = [code, ...numbers].filter(Boolean).map(comparedText)
  const comparedName = comparedText(name)
  const texts = `${comparedName} ${normalizeWords(note)}`
  // A search also finds codes without their separators.
  const all = [joinNumbers(texts), ...codes, ...codes.map((one) => one.replace(/[ ./_-]/g, ''))]
  return { name: comparedName, codes, texts, all: all.join(' ') }
}

/** The normalised words of a search. */
export const searchWords = (query: string): string[] => normalizeWords(query).split(' ').filter(Boolean)

/**
 * The form in which typed texts are compared with names and codes. Blanks tell "AB 1 12" from "AB 11 2", but barcodes and
 * telephone numbers are the same without them.
 */
export function comparedText(value: unknown): string {
  const text = normalizeWords(value)
  return isNumber(text) ? joinNumbers(text) : text
}

const isNumber = (text: string): boolean => !/[a-z\u0621-\u064A]/.test(text)

/**
 * The rank of a match, best first: 0 for its whole code or name, 1 for the start of one, 2 for a part of the name, 3 if the
 * words are scattered. Null if a word is missing.
 */
export function matchRank({ name, codes, all }: Comparable, typed: string): number | null {
  if (!typed.split(' ').every((word) => all.includes(word))) return null
  if (name === typed || codes.includes(typed)) return 0
  if (name.startsWith(typed) || codes.some((code) => code.startsWith(typed))) return 1
  return name.includes(typed) ? 2 : 3
}

/** What the Enter key takes from a list. */
export interface Taken {
  /** The position of the row, or -1 if the user has to choose. */
  position: number
  /** What the typed text is in this row, or in several ones. */
  by: 'code' | 'name' | 'words'
}

/**
 * The Enter key takes the row with exactly the typed code, else the one with exactly the typed name, else the only one that has
 * the typed sizes and numbers, or the first one with `takesFirst`. It never decides between rows of the same name. A number
 * alone is a code, and with `needsWholeCode` a part of one is not enough.
 */
export function takenRow(
  rows: readonly Comparable[],
  typed: string,
  { takesFirst = false, needsWholeCode = false },
): Taken {
  const only = ([row, ...others]: Comparable[]) => (row && others.length === 0 ? rows.indexOf(row) : -1)

  const withCode = rows.filter(({ codes }) => codes.includes(typed))
  if (withCode.length > 0) return { position: only(withCode), by: 'code' }
  const withName = rows.filter(({ name }) => name === typed)
  if (withName.length > 0) return { position: only(withName), by: 'name' }

  const patterns = patternsOf(typed)
  const isMeant = ({ texts }: Comparable) => patterns.every((pattern) => pattern.test(texts))
  const possible = rows.filter(isNumber(typed) ? () => !needsWholeCode : isMeant)
  const namesakes = possible.filter(({ name }) => name === possible[0]?.name)
  return { position: only(takesFirst ? namesakes : possible), by: 'words' }
}

/** What a row must contain. Sizes and numbers have to be whole: "L" is not "XL", and "4" is neither "42" nor "4.5". */
function patternsOf(typed: string): RegExp[] {
  const words = typed.match(/[a-z\d]+(?:[-.,/][a-z\d]+)*/g) ?? []
  return words.map((word) => {
    if (!/\d|^x*[sml]$/.test(word)) return new RegExp(word)
    const more = /\d$/.test(word) ? '[-.,/]?\\d' : '[a-z\\d]'
    return new RegExp(`(?<![a-z\\d]|\\d[-.,/])${word}(?!${more})`)
  })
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
