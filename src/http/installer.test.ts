import assert from 'node:assert/strict'
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { request } from 'node:http'
import { join } from 'node:path'
import { describe, it } from 'node:test'
import { startServer } from '../../tests/harness.ts'
import { appPaths } from '../db/paths.ts'

const SECRET = 'upload-secret'
const server = await startServer({ QORVELIUM_UPLOAD_SECRET: SECRET })
const { downloadsDir } = appPaths()
const stored = (name: string) => readFileSync(join(downloadsDir, name), 'utf8')

async function upload(kind: 'chunk' | 'installer', query: Record<string, string | number>, body: string) {
  const target = `${server.url}/api/admin/upload-${kind}?${new URLSearchParams(query as Record<string, string>)}`
  const response = await fetch(target, { method: 'POST', body, headers: { 'X-Upload-Secret': SECRET } })
  return { status: response.status, ...(await response.json()) }
}

/** Sends the beginning of a body and disconnects. */
function breakOff(kind: 'chunk' | 'installer', query: string, begun: string): Promise<void> {
  const headers = { 'X-Upload-Secret': SECRET, 'Content-Length': 1000 }
  const sending = request(`${server.url}/api/admin/upload-${kind}?${query}`, { method: 'POST', headers })
  const sent = new Promise<void>((resolve) => sending.on('close', resolve).on('error', () => {}))
  sending.write(begun, () => setImmediate(() => sending.destroy()))
  return sent
}

it('uploads require the secret', async () => {
  const ask = (query: string, headers = {}) =>
    fetch(`${server.url}/api/admin/upload-chunk${query}`, { method: 'POST', body: 'x', headers })
  for (const refused of [
    await ask(''),
    await ask('?secret=wrong'),
    await ask(`?secret=${SECRET}`, { 'X-Upload-Secret': 'x' }),
  ]) {
    assert.equal(refused.status, 403)
    assert.deepEqual(await refused.json(), { error: 'Unauthorized' })
  }
  assert.equal(existsSync(downloadsDir), false)
  assert.equal((await ask(`?secret=${SECRET}&name=x.exe`)).status, 200)
})

describe('an installer in chunks', () => {
  const send = (chunkIndex: number, body: string, more = {}) =>
    upload('chunk', { name: 'Setup.exe', chunkIndex, totalChunks: 3, ...more }, body)

  it('is complete and in order despite interrupted, repeated and missing chunks', async () => {
    for (const [index, text] of ['the first', 'chunks of', 'another'].entries())
      await send(index, text, { totalChunks: 9 })
    assert.equal((await send(0, 'longer than all of that together')).status, 200)
    assert.equal((await send(2, 'three')).status, 409)
    assert.deepEqual(await send(0, 'one,'), {
      status: 200,
      success: true,
      completed: false,
      chunkIndex: 0,
      totalChunks: 3,
    })
    assert.equal((await send(2, 'three')).status, 409)
    await breakOff('chunk', 'name=Setup.exe&chunkIndex=1&totalChunks=3', 'tw')
    assert.equal((await send(2, 'three')).status, 409)
    for (const text of ['wrong', 'two,']) assert.equal((await send(1, text)).status, 200)
    assert.equal(existsSync(join(downloadsDir, 'Setup.exe')), false)

    const complete = { status: 200, success: true, completed: true, file: 'Setup.exe', size: 13 }
    assert.deepEqual(await send(2, 'three'), complete)
    assert.deepEqual(await send(2, 'three'), complete)
    assert.equal((await send(1, 'two,')).status, 409)
    assert.equal(stored('Setup.exe'), 'one,two,three')
    assert.match(server.output(), /✓ Successfully assembled "Setup\.exe" \(13 bytes\)/)
  })

  it('is not mixed with another upload of the same name', async () => {
    const first = { uploadId: 'a/../b' }
    const second = { uploadId: 'c' }
    for (const index of [0, 1, 2]) {
      await send(index, `first${index}`, first)
      await send(index, `second${index}`, second)
    }
    assert.equal(stored('Setup.exe'), 'second0second1second2')
    assert.deepEqual(readdirSync(downloadsDir).sort(), ['Setup.exe', 'x.exe'])
  })
})

describe('an installer in one request', () => {
  const archive = 'QORVELIUM-ERP-Windows.zip'

  it('replaces the old one only when it is complete', async () => {
    const download = () => fetch(`${server.url}/download/windows`)
    const none = await download()
    assert.deepEqual([none.status, (await none.json()).success], [404, false])

    const large = 'x'.repeat(12 * 1024 * 1024)
    assert.deepEqual(await upload('installer', {}, large), {
      status: 200,
      success: true,
      file: archive,
      size: large.length,
      message: 'تم استبدال الملف بنجاح على الموقع.',
    })
    await breakOff('installer', '', 'half')
    const whole = await download()
    assert.equal(whole.headers.get('content-disposition'), `attachment; filename="${archive}"`)
    assert.equal((await whole.arrayBuffer()).byteLength, large.length)
  })

  it('cannot be stored or read outside the downloads folder', async () => {
    for (const name of ['', '..', 'a/', 'a\\..', '.'])
      assert.equal((await upload('installer', { name }, 'x')).status, 400)
    await upload('installer', { name: '../../app.html' }, 'page')
    assert.equal(await (await fetch(`${server.url}/downloads/app.html`)).text(), 'page')
    for (const path of ['/downloads/..%2fdata%2fqorvelium.db', '/downloads/'])
      assert.equal((await fetch(server.url + path)).status, 404)
  })
})
