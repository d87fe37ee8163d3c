import type { ServerResponse } from 'node:http'
import type { TransformOptions } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { constants, createGunzip, createGzip, type ZlibOptions } from 'node:zlib'
import { LongList } from '../db/longList.ts'
import { sendSuccess } from './envelope.ts'
import type { Success } from './formAnswers.ts'
import { currentReadRequest } from './requestScheduling.ts'
import { inTurns } from './turns.ts'

type Long = LongList | readonly unknown[]

/** Longer lists are converted to JSON in parts. */
const MAX_ROWS_AT_ONCE = 300
/** The rows converted before other requests get their turn, which takes about a millisecond. */
const ROWS_PER_TURN = 1000
/** The rows per call of `JSON.stringify`, which is five times slower for texts several times larger. */
const ROWS_PER_TEXT = 50
/** The size of the blocks passed to compression, because each handover to its thread takes time. */
const BLOCK_BYTES = 512 * 1024
/** The most bytes that a UTF-16 code unit takes in UTF-8. */
const MAX_BYTES_PER_CHARACTER = 3

/**
 * Sends a successful response. Long lists in it are converted to JSON in parts, so that other requests
 * are handled meanwhile.
 */
export async function sendAnswer(
  res: ServerResponse,
  { data, message = 'Success', status = 200, aside }: Success,
): Promise<void> {
  if (!isLong(data) && !isRecordWithLong(data)) return sendSuccess(res, data, message, status, aside)
  const texts = blocksOf(textsOf({ success: true, message, aside }, data))
  const isBeingRead = [data, ...Object.values(data)].some((one) => one instanceof LongList)
  await (isBeingRead ? sendWhileReading(res, status, texts) : sendFromMemory(res, status, texts))
}

/**
 * Sends rows as they are read from the database. Reading waits for the client, so the rows
 * are never all in memory.
 */
async function sendWhileReading(
  res: ServerResponse,
  status: number,
  texts: AsyncGenerator<Buffer>,
): Promise<void> {
  // Errors must occur before the headers are sent, so the first block is created before that.
  const first = await texts.next()
  currentReadRequest()?.send()
  const isPacked = acceptsGzip(res)
  res.writeHead(status, isPacked ? GZIP_HEADERS : JSON_HEADERS)
  try {
    await pipeline([joined(first, texts), ...(isPacked ? [createCompressor()] : []), res])
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ERR_STREAM_PREMATURE_CLOSE') throw error
  }
}

/**
 * Sends lists that are already in memory. They are compressed at full speed, however slowly the client reads,
 * so that the rows can be freed: the compressed text takes a tenth of the memory.
 */
async function sendFromMemory(
  res: ServerResponse,
  status: number,
  texts: AsyncGenerator<Buffer>,
): Promise<void> {
  const first = await texts.next()
  currentReadRequest()?.send()
  const isPacked = acceptsGzip(res)
  res.writeHead(status, isPacked ? GZIP_HEADERS : JSON_HEADERS)
  const kept: Buffer[] = []
  await pipeline(joined(first, texts), createCompressor(), async (packed: AsyncIterable<Buffer>) => {
    for await (const part of packed)
      if (!isPacked) kept.push(part)
      else if (!res.destroyed) res.write(part)
  })
  if (isPacked) res.end()
  // Fails only if the client has disconnected.
  else pipeline(kept, createGunzip(), res).catch(() => {})
}

const JSON_HEADERS = { 'Content-Type': 'application/json; charset=utf-8' }
const GZIP_HEADERS = { ...JSON_HEADERS, 'Content-Encoding': 'gzip' }

const acceptsGzip = ({ req }: ServerResponse): boolean =>
  /\bgzip\b(?!\s*;\s*q=0)/.test(String(req.headers['accept-encoding']))

/**
 * Compresses in another thread while the next blocks are created. A higher level would
 * take longer than it saves.
 */
const createCompressor = () => createGzip(GZIP_OPTIONS)

const GZIP_OPTIONS: ZlibOptions & TransformOptions = {
  level: constants.Z_BEST_SPEED,
  chunkSize: 65_536,
  writableHighWaterMark: 1_000_000,
  memLevel: constants.Z_MAX_MEMLEVEL,
}

async function* joined(first: IteratorResult<Buffer>, others: AsyncIterable<Buffer>): AsyncGenerator<Buffer> {
  if (!first.done) yield first.value
  yield* others
}

const isLong = (value: unknown): value is Long =>
  value instanceof LongList || (Array.isArray(value) && value.length > MAX_ROWS_AT_ONCE)

const isRecordWithLong = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value) && Object.values(value).some(isLong)

async function* blocksOf(texts: AsyncIterable<string>): AsyncGenerator<Buffer> {
  let block = Buffer.allocUnsafeSlow(BLOCK_BYTES)
  let end = 0
  for await (const text of texts) {
    const most = MAX_BYTES_PER_CHARACTER * text.length
    if (end + most > block.length) {
      yield block.subarray(0, end)
      block = Buffer.allocUnsafeSlow(Math.max(BLOCK_BYTES, most))
      end = 0
    }
    end += block.write(text, end)
  }
  yield block.subarray(0, end)
}

async function* textsOf(head: object, data: Long | Record<string, unknown>): AsyncGenerator<string> {
  yield `${JSON.stringify(head).slice(0, -1)},"data":`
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
    for (let i = 0; i < rows.length; i += ROWS_PER_TEXT) {
      yield start + JSON.stringify(rows.slice(i, i + ROWS_PER_TEXT)).slice(1, -1)
      start = ','
    }
  }
  yield start === '[' ? '[]' : ']'
}

/** Also yields before each part, because reading it takes time even if it contains no rows. */
function* rowsOf(list: Long): Generator<readonly unknown[]> {
  for (const rows of list instanceof LongList ? list.rows() : [list]) {
    yield []
    for (let i = 0; i < rows.length; i += ROWS_PER_TURN) yield rows.slice(i, i + ROWS_PER_TURN)
  }
}
