/** Receives the installers that the platform's public site offers, in one request or in chunks. */
import { copyFile, mkdir, open, rename, rm, truncate } from 'node:fs/promises'
import type { IncomingMessage } from 'node:http'
import { join } from 'node:path'
import { generateId, sha256 } from '../access/passwords.ts'
import { statOf } from '../db/files.ts'
import { appPaths } from '../db/paths.ts'
import { Refusal } from './refusal.ts'

/** The file for download on the public site, which is also the default name of an upload. */
export const ARCHIVE = 'QORVELIUM-ERP-Windows.zip'
const SETUP = 'VUVIDAZUR AZE Setup.exe'

const ABANDONED_MS = 24 * 60 * 60_000

/** Receives a file in one request. The old file stays available until the new one is complete. */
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

/**
 * The state of a file that arrives in chunks. A chunk can be interrupted or sent again, and its
 * response can get lost.
 */
interface ChunkedUpload {
  /** The position of each chunk in the part file, as far as known. */
  starts: number[]
  /** The request of the latest chunk, and its response, for which the next chunk waits. */
  sender?: IncomingMessage
  response: Promise<object>
  lastChunkAt: number
  /** The response to the last chunk, kept in case that chunk is sent again. */
  finished?: object
}

interface Chunk {
  file: string
  part: string
  index: number
  total: number
}

/** By the name of the part file. */
const uploads = new Map<string, ChunkedUpload>()

export async function receiveChunk(req: IncomingMessage, query: URLSearchParams): Promise<object> {
  const chunk = chunkOf(req, query)
  if (chunk.index === 0) await forgetAbandoned()
  const begun: ChunkedUpload = { starts: [0], response: Promise.resolve({}), lastChunkAt: 0 }
  const upload = uploads.get(chunk.part) ?? begun
  uploads.set(chunk.part, upload)
  upload.lastChunkAt = Date.now()
  // If an earlier request is still open, its sender has given up and started again.
  upload.sender?.destroy()
  upload.sender = req
  upload.response = upload.response.catch(() => {}).then(() => addChunk(upload, chunk, req))
  return upload.response
}

/** Without an upload id, uploads of files with the same name share one part file. */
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
  if (start === undefined) throw missingChunkRefusal()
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
  for (const [part, upload] of uploads) {
    if (upload.lastChunkAt > Date.now() - ABANDONED_MS) continue
    uploads.delete(part)
    await remove(part)
  }
}

const pathOf = (name: string): string => join(appPaths().downloadsDir, name)

/**
 * Retries for some seconds, because Windows cannot delete a file while a virus scanner reads it. The wait is
 * asynchronous, so that other requests are handled.
 */
const remove = (name: string): Promise<void> =>
  rm(pathOf(name), { force: true, recursive: true, maxRetries: 14, retryDelay: 100 })

/**
 * Writes a request body to a file from `start` on, replacing everything after it, and returns the new length.
 * The connection stays open on failure, so that the response can be sent.
 */
async function writeFrom(file: string, start: number, body: IncomingMessage): Promise<number> {
  await mkdir(appPaths().downloadsDir, { recursive: true })
  const path = pathOf(file)
  if ((statOf(path)?.size ?? 0) < start) throw missingChunkRefusal()
  // Windows cannot truncate a file that is open for appending.
  if (start > 0) await truncate(path, start)
  const handle = await open(path, start > 0 ? 'a' : 'w')
  try {
    await handle.writeFile(body.iterator({ destroyOnReturn: false }))
    return (await handle.stat()).size
  } finally {
    await handle.close()
  }
}

const missingChunkRefusal = (): Refusal =>
  new Refusal('The chunk before this one is missing.', { status: 409 })

/** Windows cannot rename a file over one that is being downloaded, but can overwrite its content. */
async function replace(file: string, part: string): Promise<void> {
  const from = pathOf(part)
  const to = pathOf(file)
  await rename(from, to).catch(async () => {
    await copyFile(from, to)
    await remove(part).catch(() => {})
  })
}

/** Takes only the last part of the path, so that no file is written outside the folder. */
function fileNameOf(query: URLSearchParams, usual: string): string {
  const name = (query.get('name') ?? usual).split(/[\\/]/).pop() ?? ''
  if (['', '.', '..'].includes(name)) throw new Refusal('The file name is not valid.')
  return name
}

function wholeNumber(given: unknown, usual: number): number {
  const number = Number.parseInt(String(given), 10)
  return Number.isNaN(number) ? usual : number
}
