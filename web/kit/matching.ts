import {
  hasArabicLetter,
  keepLatinNames,
  latinDigits,
  normalizeArabic,
  normalizeWords,
} from '../../core/text.ts'
import { type Html, html } from './html.ts'

/** The texts of a row that a search compares, normalised. */
export interface Comparable {
  name: string
  /** Its code, barcode, telephone number and the like. */
  codes: readonly string[]
  /** The same without their separators. */
  bareCodes: readonly string[]
  /** The numbers and sizes in its name and note. */
  sizes: readonly string[]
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
  return {
    name: comparedText(name),
    codes,
    bareCodes: codes.map(bareCode),
    sizes: sizesIn([name, note].join(' ')),
    all: [name, note, ...codes].map(normalizeArabic).join(' '),
  }
}

/** A code without its separators, as many users type it: 044650K240 for 04465-0K240. */
const bareCode = (code: string): string => code.replace(/[ ./_-]/g, '')

/**
 * The form in which a typed text is compared with names and codes. Blanks tell "AB 1 12" from "AB 11 2", but barcodes and
 * telephone numbers are the same without them.
 */
export const comparedText = (text: unknown): string =>
  /\p{L}/u.test(String(text)) ? normalizeWords(text) : normalizeArabic(text)

/** The words of a compared text. It has no blank between a number and its Arabic unit. */
const wordsIn = (text: string): string[] => text.split(/ |(?<=\d)(?=[ء-ي])/)

/** The normalised words of a search. */
export const searchWords = (query: string): string[] => wordsIn(comparedText(query)).filter(Boolean)

/** Numbers, models and sizes, such as "42", "1.5", "A05" and "XL". The unit of a number is not part of it. */
const sizesIn = (text: string): readonly string[] =>
  latinDigits(text)
    .toLowerCase()
    .match(/[a-z]+\d[a-z\d]*|\d+([.,/-]\d+)*|(?<![a-z\d])x*[sml](?![a-z\d])/g) ?? []

/** A single Latin word with a digit is taken for a code, not for a name. */
export const isCode = (text: string): boolean => /^[!-~]*\d[!-~]*$/.test(latinDigits(text))

/**
 * The rank of a match, best first: 0 for its whole code or name, 1 for the start of one, 2 for a part of the name, 3 if the
 * words are scattered. Null if a word is missing.
 */
export function matchRank({ name, codes, bareCodes, all }: Comparable, typed: string): number | null {
  const texts = [name, ...codes, ...bareCodes]
  if (texts.includes(typed)) return 0
  if (texts.some((text) => text.startsWith(typed))) return 1
  if (!wordsIn(typed).every((word) => all.includes(word))) return null
  return name.includes(typed) ? 2 : 3
}

/** What the Enter key takes from a list. */
export interface Taken {
  /** The position of the row, or -1 if the user has to choose. */
  position: number
  /** What matches: the exact code, the whole name or bare code, or only words. A scanner takes exact codes only. */
  by: 'code' | 'name' | 'words'
}

/** How a picker differs from others in what the Enter key takes. */
interface TakingRule {
  /** Whether the first of several rows is taken, instead of only a single one. */
  takesFirst?: boolean
  /** Whether a part of a code is enough, such as the end of a telephone number. */
  takesPartOfCode?: boolean
  /** Whether a number alone takes no row by its size, because it can be the quantity of the row taken before. */
  mayBeQuantity?: boolean
}

/**
 * The Enter key takes the row with exactly the typed code, else the one with exactly the typed name, else the first or only one
 * that has each typed number and size whole: "4" is neither "42" nor "4.5", and "L" is not "XL". If several rows have exactly
 * this code or name, the user has to choose.
 */
export function takenRow(
  rows: readonly Comparable[],
  typed: string,
  { takesFirst, takesPartOfCode, mayBeQuantity }: TakingRule,
): Taken {
  const wanted = takesPartOfCode && isCode(typed) ? [] : sizesIn(typed)
  const isQuantity = mayBeQuantity && /^[\d.]+$/.test(typed)
  const matches = {
    code: rows.filter(({ codes }) => codes.includes(typed)),
    name: rows.filter(({ name, bareCodes }) => name === typed || bareCodes.includes(typed)),
    words: isQuantity ? [] : rows.filter(({ sizes }) => wanted.every((size) => sizes.includes(size))),
  }
  const by = matches.code.length > 0 ? 'code' : matches.name.length > 0 ? 'name' : 'words'
  const [first, second] = matches[by]
  const isTaken = first && (!second || (takesFirst && by === 'words'))
  return { position: isTaken ? rows.indexOf(first) : -1, by }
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
