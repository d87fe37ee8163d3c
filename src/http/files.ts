import { type FileHandle, open } from 'node:fs/promises'
import type { OutgoingHttpHeaders, ServerResponse } from 'node:http'
import { extname, join, resolve, sep } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { statOf } from '../db/files.ts'
import { appPaths } from '../db/paths.ts'
import { notFoundPage } from './notFoundPage.ts'

/*
 * Serves pages and their files. In the markup of a page, the script needs blocking="render" and each form
 * method="dialog". Otherwise a click before the script has run would submit the form as a part of the
 * address, including passwords.
 */

export const MIME_TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.js': 'application/javascript; charset=utf-8',
  '.json': 'application/json; charset=utf-8',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.svg': 'image/svg+xml',
  '.ico': 'image/x-icon',
  '.woff2': 'font/woff2',
  '.woff': 'font/woff',
  '.ttf': 'font/ttf',
  '.zip': 'application/zip',
  '.xml': 'application/xml; charset=utf-8',
  '.txt': 'text/plain; charset=utf-8',
}

const NEVER_CACHED = ['.html', '.js', '.css', '.json']
export const NO_CACHE = {
  'Cache-Control': 'no-store, no-cache, must-revalidate, proxy-revalidate',
  Pragma: 'no-cache',
  Expires: '0',
}

const PAGES: Record<string, string> = {
  '/': 'index.html',
  '/index.html': 'index.html',
  '/login': 'desktop-login.html',
  '/login.html': 'desktop-login.html',
  '/desktop-login': 'desktop-login.html',
  '/desktop-login.html': 'desktop-login.html',
  '/first-run': 'first-run.html',
  '/first-run.html': 'first-run.html',
  '/register': 'register.html',
  '/register.html': 'register.html',
  '/forgot-password': 'forgot-password.html',
  '/upload-installer': 'upload-installer.html',
  '/upload-installer.html': 'upload-installer.html',
}

/** For files whose names contain a hash of their content, so that they never change. */
const IMMUTABLE = { 'Cache-Control': 'public, max-age=31536000, immutable' }

/** Scripts, styles, fonts and images. */
const ASSETS = /^\/(js|fonts|assets)\//

/** Sends a script, style, font or image. Browsers cache it and ask with its ETag whether it has changed. */
async function sendAsset(res: ServerResponse, file: string, path: string): Promise<boolean> {
  if (path.startsWith('/js/chunks/')) return sendFile(res, file, IMMUTABLE)
  const { size, mtimeMs } = statOf(file) ?? {}
  const headers = {
    ETag: `"${size}-${mtimeMs}"`,
    ...(path.startsWith('/js/') && { 'Cache-Control': 'no-cache' }),
  }
  if (!size || res.req.headers['if-none-match'] !== headers.ETag) return sendFile(res, file, headers)
  res.writeHead(304, headers).end()
  return true
}

/** Serves everything outside the API: a page, a file of the public folder, or the 404 page. */
export async function servePage(res: ServerResponse, path: string): Promise<void> {
  const file = pageFile(path) ?? publicFile(path)
  if (file && (await (ASSETS.test(path) ? sendAsset(res, file, path) : sendFile(res, file)))) return
  res.writeHead(404, { 'Content-Type': 'text/html; charset=utf-8' })
  res.end(notFoundPage)
}

function pageFile(path: string): string | undefined {
  const { publicDir } = appPaths()
  // The reference page of the page kit is only for developers, so it lies outside the public folder.
  if (path === '/kit' && process.env.NODE_ENV === 'development')
    return join(publicDir, '../web/pages/kit.html')
  const page = PAGES[path] ?? pageForPrefix(path)
  return page && join(publicDir, page)
}

function pageForPrefix(path: string): string | undefined {
  if (path.startsWith('/super-admin')) return 'superadmin.html'
  if (path.startsWith('/app')) return 'app.html'
  return undefined
}

/** Maps a path to a file, which must lie inside the public folder or the downloads folder. */
function publicFile(path: string): string | undefined {
  const { publicDir, downloadsDir } = appPaths()
  const [, download] = /^\/downloads(\/.*)/.exec(path) ?? []
  const folder = download ? downloadsDir : publicDir
  try {
    const file = resolve(folder, `.${decodeURIComponent(download ?? path)}`)
    return file.startsWith(folder + sep) && !file.includes('\0') ? file : undefined
  } catch {
    return undefined
  }
}

/**
 * Sends exactly the announced number of bytes. If the file has become shorter, the connection is closed,
 * because the client would wait for the rest.
 */
async function sendBytes(handle: FileHandle, size: number, res: ServerResponse): Promise<void> {
  const { socket } = res
  if (size === 0) {
    res.end()
    return
  }
  const content = handle.createReadStream({ autoClose: false, start: 0, end: size - 1 })
  await pipeline(content, res).catch(() => {})
  if (content.bytesRead < size) socket?.destroy()
}

/**
 * Streams a file. Returns false if it does not exist. If reading fails midway, only this response is aborted.
 */
export async function sendFile(
  res: ServerResponse,
  file: string,
  headers: OutgoingHttpHeaders = {},
): Promise<boolean> {
  const handle = await open(file).catch(() => undefined)
  if (!handle) return false
  try {
    const stat = await handle.stat()
    if (!stat.isFile()) return false
    const type = extname(file).toLowerCase()
    res.writeHead(200, {
      'Content-Type': MIME_TYPES[type] ?? 'application/octet-stream',
      'Content-Length': stat.size,
      ...(NEVER_CACHED.includes(type) && !headers['Cache-Control'] ? NO_CACHE : {}),
      ...headers,
    })
    await sendBytes(handle, stat.size, res)
    return true
  } finally {
    await handle.close()
  }
}

/**
 * The `Content-Disposition` header for a download. Names with other than ASCII characters are sent in encoded
 * form, beside a replacement for old clients.
 */
export function contentDisposition(name: string): string {
  const plain = name.replace(/[^ -~]|["\\]/g, '_')
  if (plain === name) return `attachment; filename="${name}"`
  const encoded = encodeURIComponent(name).replace(
    /['()*]/g,
    (character) => `%${character.charCodeAt(0).toString(16)}`,
  )
  return `attachment; filename="${plain}"; filename*=UTF-8''${encoded}`
}
