import { readInParts } from '../db/files.ts'

/*
 * Reads and decodes backup packages. A package is a JSON document with a whole database in one string, but
 * the runtime limits strings to about half a gigabyte. Long strings therefore stay in the file, and the
 * parsed document has their positions.
 */

/** The position of a long string in its file, in bytes and without the quotes. */
export interface LongText {
  from: number
  to: number
}

/** A Base64 string, either in memory or still in its file. */
export type Encoded = string | LongText

const MAX_INLINE_BYTES = 1024
/** Limits the memory for a file that is not a package and has short strings without end. */
const MAX_OUTLINE_BYTES = 64 * 1024 * 1024
/**
 * Limits the characters outside strings, of which a package has few. Nested lists and nothing else would take
 * a hundred times their size in memory.
 */
const MAX_MARKUP_BYTES = 1024 * 1024

const QUOTE = 0x22
const BACKSLASH = 0x5c

/**
 * Parses a JSON document of any size. Long strings become a `LongText`. Throws a `SyntaxError` if the file is
 * not such a document.
 */
export function readDocument(file: string): unknown {
  const outline: Buffer[] = []
  let size = 0
  const keep = (...pieces: Buffer[]) => {
    for (const piece of pieces) size += piece.length
    if (size > MAX_OUTLINE_BYTES) throw new SyntaxError('The document is too large for a backup package.')
    outline.push(...pieces)
  }
  let marks = 0
  const keepMarkup = (piece: Buffer) => {
    marks += piece.length
    if (marks > MAX_MARKUP_BYTES) throw new SyntaxError('The document is not a backup package.')
    keep(Buffer.from(piece))
  }

  let text: OpenText | undefined
  let position = 0
  let slashes = 0
  for (const part of readInParts(file)) {
    let done = 0
    for (let quote = part.indexOf(QUOTE); quote >= 0; quote = part.indexOf(QUOTE, quote + 1)) {
      if (!text) {
        keepMarkup(part.subarray(done, quote))
        text = { from: position + quote + 1, start: [] }
      } else if (isEven(slashesBefore(part, quote, slashes))) {
        keep(...closeString(text, position + quote, part.subarray(done, quote)))
        text = undefined
      } else continue
      done = quote + 1
    }
    const rest = part.subarray(done)
    if (!text) keepMarkup(rest)
    else if (position + part.length - text.from <= MAX_INLINE_BYTES) text.start.push(Buffer.from(rest))
    slashes = slashesBefore(part, part.length, slashes)
    position += part.length
  }
  if (text) throw new SyntaxError('A string is not closed.')
  return JSON.parse(Buffer.concat(outline).toString())
}

interface OpenText {
  from: number
  /** The beginning of the string in earlier parts of the file, as long as it is short. */
  start: Buffer[]
}

const isEven = (count: number): boolean => count % 2 === 0

/** Counts the backslashes directly before `end`, including those at the end of the previous part. */
function slashesBefore(part: Buffer, end: number, earlier: number): number {
  let count = 0
  while (count < end && part[end - count - 1] === BACKSLASH) count++
  return count === end ? count + earlier : count
}

function closeString({ from, start }: OpenText, to: number, end: Buffer): Buffer[] {
  if (to - from > MAX_INLINE_BYTES) return [Buffer.from(JSON.stringify({ from, to } satisfies LongText))]
  return [Buffer.from('"'), ...start, Buffer.from(end), Buffer.from('"')]
}

/** The value as a string of the document, or undefined if it is missing, empty or something else. */
export function encodedText(value: unknown): Encoded | undefined {
  if (typeof value === 'string') return value || undefined
  const { from, to } = (value ?? {}) as Partial<LongText>
  return Number.isSafeInteger(from) && Number.isSafeInteger(to) ? (value as LongText) : undefined
}

/** The length in Base64 characters. */
export function lengthOf(text: Encoded | undefined): number {
  if (typeof text === 'string' || !text) return text?.length ?? 0
  return Math.max(0, text.to - text.from)
}

/**
 * Decodes a Base64 string in parts. Each part can be decoded alone, because `readInParts` returns multiples
 * of 4 characters.
 */
export function* decoded(file: string, text: Encoded): Generator<Buffer> {
  if (typeof text === 'string') yield Buffer.from(text, 'base64')
  else for (const part of readInParts(file, text)) yield Buffer.from(part.toString('latin1'), 'base64')
}
