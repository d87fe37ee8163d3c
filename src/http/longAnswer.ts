import { once } from 'node:events'
import type { ServerResponse } from 'node:http'
import { LongList } from '../db/longList.ts'
import { sendSuccess } from './envelope.ts'
import type { Success } from './formAnswers.ts'
import { inTurns } from './turns.ts'
import { currentReading } from './underWay.ts'

type Long = LongList | readonly unknown[]

/** So many rows become text at once. */
const ROWS = 300
/** An answer that is shorter is sent in one piece. */
const BLOCK_LENGTH = 500_000

/** Sends a success. The long lists in it, or in its data, are written bit by bit, so that others are served meanwhile. */
export async function sendAnswer(
  res: ServerResponse,
  { data, message = 'Success', status = 200 }: Success,
): Promise<void> {
  if (!isLong(data) && !isRecordWithLong(data)) return sendSuccess(res, data, message, status)
  const blocks = blocksOf(textsOf(message, data))
  // Whoever is refused learns it from the first block, before anything has been sent.
  let block = await blocks.next()
  if (!block.done) currentReading()?.takeLong()
  const length = block.done ? { 'Content-Length': Buffer.byteLength(block.value) } : {}
  res.writeHead(status, { 'Content-Type': 'application/json; charset=utf-8', ...length })
  while (!block.done) {
    if (!res.write(block.value) && !(await isReadOn(res))) return
    block = await blocks.next()
  }
  res.end(block.value)
}

const isLong = (value: unknown): value is Long =>
  value instanceof LongList || (Array.isArray(value) && value.length > ROWS)

const isRecordWithLong = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value) && Object.values(value).some(isLong)

/** Waits until the caller has read what was written. False when he has gone. */
async function isReadOn(res: ServerResponse): Promise<boolean> {
  const gone = new AbortController()
  const leave = () => gone.abort()
  res.once('close', leave)
  try {
    if (!res.closed) await once(res, 'drain', gone)
    return !res.closed
  } catch {
    return false
  } finally {
    res.off('close', leave)
  }
}

async function* blocksOf(texts: AsyncIterable<string>): AsyncGenerator<string, string> {
  let block = ''
  for await (const text of texts) {
    block += text
    if (block.length < BLOCK_LENGTH) continue
    yield block
    block = ''
  }
  return block
}

async function* textsOf(
  message: string | null,
  data: Long | Record<string, unknown>,
): AsyncGenerator<string> {
  yield `{"success":true,"message":${JSON.stringify(message)},"data":`
  if (isLong(data)) yield* textsOfRows(data)
  else {
    let start = '{'
    for (const [name, member] of Object.entries(data)) {
      if (member === undefined) continue
      yield `${start}${JSON.stringify(name)}:`
      if (isLong(member)) yield* textsOfRows(member)
      else yield JSON.stringify(member)
      start = ','
    }
    yield '}'
  }
  yield '}'
}

async function* textsOfRows(list: Long): AsyncGenerator<string> {
  let start = '['
  for await (const rows of inTurns(rowsOf(list))) {
    if (rows.length === 0) continue
    yield start + JSON.stringify(rows).slice(1, -1)
    start = ','
  }
  yield start === '[' ? '[]' : ']'
}

/** A part is read before any text is made of it; one in which nothing is found has taken its time all the same. */
function* rowsOf(list: Long): Generator<readonly unknown[]> {
  for (const rows of list instanceof LongList ? list.rows() : [list]) {
    yield []
    for (let i = 0; i < rows.length; i += ROWS) yield rows.slice(i, i + ROWS)
  }
}
