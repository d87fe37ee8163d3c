import { timingSafeEqual } from 'node:crypto'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { join } from 'node:path'
import { sha256 } from '../access/passwords.ts'
import { appPaths } from '../db/paths.ts'
import { sendJson } from './envelope.ts'
import { sendFile } from './files.ts'
import { Refusal } from './refusal.ts'
import { ARCHIVE, receiveChunk, receiveFile } from './uploads.ts'

const DOWNLOADS = ['/download/windows', `/downloads/${ARCHIVE}`]
const UPLOADS: Record<string, Receive> = {
  '/api/admin/upload-chunk': receiveChunk,
  '/api/admin/upload-installer': receiveFile,
}

type Receive = (req: IncomingMessage, query: URLSearchParams) => Promise<object>

/**
 * Handles uploads and downloads of the installers on the platform's public site. Returns false for all other
 * paths. Must run before the body is parsed, because an upload can have any size.
 */
export async function serveInstaller(
  req: IncomingMessage,
  res: ServerResponse,
  path: string,
  query: URLSearchParams,
): Promise<boolean> {
  const receive = req.method === 'POST' ? UPLOADS[path] : undefined
  if (receive) await answerUpload(receive, req, res, query)
  else if (DOWNLOADS.includes(path)) await sendArchive(res)
  else return false
  return true
}

async function answerUpload(
  receive: Receive,
  req: IncomingMessage,
  res: ServerResponse,
  query: URLSearchParams,
): Promise<void> {
  if (!isUploadSecret(req.headers['x-upload-secret'] ?? query.get('secret'))) {
    sendJson(res, 403, { error: 'Unauthorized' }, { 'Content-Type': 'application/json' })
    return
  }
  try {
    sendJson(res, 200, await receive(req, query))
  } catch (error) {
    const { message } = error as Error
    if (!(error instanceof Refusal)) console.error('[Upload] Chunk error:', message)
    sendJson(res, error instanceof Refusal ? error.status : 500, { success: false, error: message })
  }
}

/** Compares digests, because they have equal length and so the comparison time reveals nothing. */
function isUploadSecret(given: unknown): boolean {
  const secret = process.env.QORVELIUM_UPLOAD_SECRET
  if (!secret || typeof given !== 'string') return false
  return timingSafeEqual(Buffer.from(sha256(given)), Buffer.from(sha256(secret)))
}

async function sendArchive(res: ServerResponse): Promise<void> {
  const headers = { 'Content-Disposition': `attachment; filename="${ARCHIVE}"` }
  if (await sendFile(res, join(appPaths().downloadsDir, ARCHIVE), headers)) return
  const message = 'حزمة تثبيت ويندوز جاري تجهيزها، يرجى المحاولة بعد قليل.'
  sendJson(res, 404, { success: false, message })
}
