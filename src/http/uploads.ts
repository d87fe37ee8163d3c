import { copyFile, mkdir, open, rename, rm, truncate } from 'node:fs/promises'
import type { IncomingMessage } from 'node:http'
import { join } from 'node:path'
import { generateId, sha256 } from '../access/passwords.ts'
import { statOf } from '../db/files.ts'
import { appPaths } from '../db/paths.ts'
import { Refusal } from './refusal.ts'

/** What the public site offers, and what is uploaded unless another name is given. */
export const ARCHIVE = 'QORVELIUM-ERP-Windows.zip'
const SETUP = 'VUVIDAZUR AZE Setup.exe'

const ABANDONED_MS = 24 * 60 * 60_000

/** Takes a file in one piece. Until it is complete, the one that it replaces is still offered. */
export async function receiveFile(req: IncomingMessage, query: URLSearchParams): Promise<object> {
  const file = fileNameOf(query, ARCHIVE)
  const part = `${file}.${generateId()}.part`
  try {
    const size = await writeFrom(part, 0, req)
    await replace(file, part)
    return { success: true, file, size, message: 'تم استبدال الملف بنجاح على الموقع.' }
  } finally {
    await remove(part)
  }
}

/** A file that arrives in chunks, of which any may break off, come twice, or be answered in vain. */
interface ChunkedUpload {
  /** Where in the part file each chunk begins, as far as those before it have arrived. */
  starts: number[]
  /** The latest chunk, and its answer, for which the next one waits. */
  sender?: IncomingMessage
  turn: Promise<object>
  heardAt: number
  /** The answer to the last chunk, once the file is complete. */
  finished?: object
}

interface Chunk {
  file: string
  part: string
  index: number
  total: number
}

/** By their part files. */
const uploads = new Map<string, ChunkedUpload>()

export async function receiveChunk(req: IncomingMessage, query: URLSearchParams): Promise<object> {
  const chunk = chunkOf(req, query)
  if (chunk.index === 0) await forgetAbandoned()
  const begun: ChunkedUpload = { starts: [0], turn: Promise.resolve({}), heardAt: 0 }
  const upload = uploads.get(chunk.part) ?? begun
  uploads.set(chunk.part, upload)
  upload.heardAt = Date.now()
  // Whatever still comes in of an earlier attempt has been given up by its sender.
  upload.sender?.destroy()
  upload.sender = req
  upload.turn = upload.turn.catch(() => {}).then(() => addChunk(upload, chunk, req))
  return upload.turn
}

/** Uploads of one name share a part file only when their senders do not tell them apart. */
function chunkOf({ headers }: IncomingMessage, query: URLSearchParams): Chunk {
  const file = fileNameOf(query, SETUP)
  const uploadId = query.get('uploadId') || headers['x-upload-id']
  return {
    file,
    part: uploadId ? `${file}.${sha256(String(uploadId)).slice(0, 16)}.part` : `${file}.part`,
    index: wholeNumber(query.get('chunkIndex') ?? headers['x-chunk-index'], 0),
    total: wholeNumber(query.get('totalChunks') ?? headers['x-total-chunks'], 1),
  }
}

async function addChunk(upload: ChunkedUpload, chunk: Chunk, req: IncomingMessage): Promise<object> {
  const { file, part, index, total } = chunk
  const isLast = index >= total - 1
  if (index === 0) Object.assign(upload, { starts: [0], finished: undefined })
  if (isLast && upload.finished) return upload.finished
  const start = upload.starts[index]
  if (start === undefined) throw missingChunk()
  const size = await writeFrom(part, start, req)
  upload.starts[index + 1] = size
  if (!isLast) return { success: true, completed: false, chunkIndex: index, totalChunks: total }

  await replace(file, part)
  console.log(`[Upload] ✓ Successfully assembled "${file}" (${size} bytes)`)
  upload.starts = [0]
  upload.finished = { success: true, completed: true, file, size }
  return upload.finished
}

async function forgetAbandoned(): Promise<void> {
  for (const [part, { heardAt }] of uploads) {
    if (heardAt > Date.now() - ABANDONED_MS) continue
    uploads.delete(part)
    await remove(part)
  }
}

/** Where a file of the downloads lies. */
const pathOf = (name: string): string => join(appPaths().downloadsDir, name)

/** Windows removes no file that a virus scanner reads, and an installer takes it long. Nobody else has to wait for that. */
const remove = (name: string): Promise<void> =>
  rm(pathOf(name), { force: true, recursive: true, maxRetries: 14, retryDelay: 100 })

/**
 * Writes a body into a file, in the place of all that stood there from `start` on, and gives the new length. A
 * failure leaves the connection open for its answer.
 */
async function writeFrom(file: string, start: number, body: IncomingMessage): Promise<number> {
  await mkdir(appPaths().downloadsDir, { recursive: true })
  const path = pathOf(file)
  if ((statOf(path)?.size ?? 0) < start) throw missingChunk()
  // Windows lets nobody shorten a file that he has opened to add to it.
  if (start > 0) await truncate(path, start)
  const handle = await open(path, start > 0 ? 'a' : 'w')
  try {
    await handle.writeFile(body.iterator({ destroyOnReturn: false }))
    return (await handle.stat()).size
  } finally {
    await handle.close()
  }
}

const missingChunk = (): Refusal => new Refusal('The chunk before this one is missing.', { status: 409 })

/** Windows lets nobody rename over a file that is being downloaded, but write into it. */
async function replace(file: string, part: string): Promise<void> {
  const [from, to] = [part, file].map(pathOf) as [string, string]
  await rename(from, to).catch(async () => {
    await copyFile(from, to)
    await remove(part).catch(() => {})
  })
}

/** The last part of the name given, so that nothing is written outside the folder. */
function fileNameOf(query: URLSearchParams, usual: string): string {
  const name = (query.get('name') ?? usual).split(/[\\/]/).pop() ?? ''
  if (['', '.', '..'].includes(name)) throw new Refusal('The file name is not valid.')
  return name
}

function wholeNumber(given: unknown, usual: number): number {
  const number = Number.parseInt(String(given), 10)
  return Number.isNaN(number) ? usual : number
}
