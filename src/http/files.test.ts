import assert from 'node:assert/strict'
import { once } from 'node:events'
import { appendFileSync, mkdtempSync, rmSync, truncateSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { sendFile } from './files.ts'

const folder = mkdtempSync(join(tmpdir(), 'qorvelium-files-'))
const file = join(folder, 'setup.exe')
const SIZE = 30_000_000
const server = createServer((_req, res) => sendFile(res, file))

before(() => once(server.listen(0, '127.0.0.1'), 'listening'))
after(() => {
  server.close()
  rmSync(folder, { recursive: true, force: true })
})

/** Changes the file after the download has started. */
async function download(change: () => void): Promise<number> {
  writeFileSync(file, Buffer.alloc(SIZE))
  const response = await fetch(`http://127.0.0.1:${(server.address() as AddressInfo).port}`)
  change()
  return (await response.arrayBuffer()).byteLength
}

test('a file that changes during a download only affects that download', async () => {
  assert.equal(await download(() => appendFileSync(file, 'more')), SIZE)
  await assert.rejects(download(() => truncateSync(file, 10)))
  assert.equal(await download(() => {}), SIZE)
})
