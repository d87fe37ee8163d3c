import { partsOf } from '../db/files.ts'

/*
 * Backup packages are JSON documents with a whole database in one of their texts, and the runtime knows no text of more
 * than half a gigabyte. So long texts stay in the file, and the document says where.
 */

/** Where a long text stands in the file of its document, in bytes. */
export interface LongText {
  from: number
  to: number
}

/** A text in Base64, wherever it is. */
export type Encoded = string | LongText

const LONGEST_BYTES = 1024
/** What is no package may have short texts without end. */
const MOST_BYTES = 64 * 1024 * 1024
/** Around each text stand a few marks. Lists of nothing else would take a hundred times their size to read. */
const MOST_MARKS = 1024 * 1024

const QUOTE = 0x22
const BACKSLASH = 0x5c

/** Reads a JSON document of any size. What is none raises an error. */
export function readDocument(file: string): unknown {
  const outline: Buffer[] = []
  let size = 0
  const keep = (...pieces: Buffer[]) => {
    for (const piece of pieces) size += piece.length
    if (size > MOST_BYTES) throw new SyntaxError('The document has no end.')
    outline.push(...pieces)
  }
  let marks = 0
  const keepMarks = (piece: Buffer) => {
    marks += piece.length
    if (marks > MOST_MARKS) throw new SyntaxError('The document is no package.')
    keep(Buffer.from(piece))
  }

  let text: OpenText | undefined
  let position = 0
  let slashes = 0
  for (const part of partsOf(file)) {
    let done = 0
    for (let quote = part.indexOf(QUOTE); quote >= 0; quote = part.indexOf(QUOTE, quote + 1)) {
      if (!text) {
        keepMarks(part.subarray(done, quote))
        text = { from: position + quote + 1, start: [] }
      } else if (isEven(slashesBefore(part, quote, slashes))) {
        keep(...closed(text, position + quote, part.subarray(done, quote)))
        text = undefined
      } else continue
      done = quote + 1
    }
    const rest = part.subarray(done)
    if (!text) keepMarks(rest)
    else if (position + part.length - text.from <= LONGEST_BYTES) text.start.push(Buffer.from(rest))
    slashes = slashesBefore(part, part.length, slashes)
    position += part.length
  }
  if (text) throw new SyntaxError('A text has no end.')
  return JSON.parse(Buffer.concat(outline).toString())
}

interface OpenText {
  from: number
  /** What earlier parts of the file had of it, as long as it is short. */
  start: Buffer[]
}

const isEven = (count: number): boolean => count % 2 === 0

/** How many backslashes stand right before a place, those at the end of the part before included. */
function slashesBefore(part: Buffer, place: number, earlier: number): number {
  let count = 0
  while (count < place && part[place - count - 1] === BACKSLASH) count++
  return count === place ? count + earlier : count
}

function closed({ from, start }: OpenText, to: number, end: Buffer): Buffer[] {
  if (to - from > LONGEST_BYTES) return [Buffer.from(JSON.stringify({ from, to } satisfies LongText))]
  return [Buffer.from('"'), ...start, Buffer.from(end), Buffer.from('"')]
}

/** A text of a document, if there is one that is not empty. */
export function encodedText(value: unknown): Encoded | undefined {
  if (typeof value === 'string') return value || undefined
  const { from, to } = (value ?? {}) as Partial<LongText>
  return Number.isSafeInteger(from) && Number.isSafeInteger(to) ? (value as LongText) : undefined
}

/** How long a text is that a document may have. */
export function lengthOf(text: Encoded | undefined): number {
  if (typeof text === 'string' || !text) return text?.length ?? 0
  return Math.max(0, text.to - text.from)
}

/** The bytes that a text in Base64 stands for, in parts. */
export function* decoded(file: string, text: Encoded): Generator<Buffer> {
  if (typeof text === 'string') yield Buffer.from(text, 'base64')
  else for (const part of partsOf(file, text)) yield Buffer.from(part.toString('latin1'), 'base64')
}
