/*
 * Runs askServer and identifyServer against a real HTTP server on a free local port whose reply
 * depends on the path, so status, headers, decompression, size limits and timeouts are tested over
 * real sockets. The paths ending in `/api/health` serve identifyServer, which appends that part to
 * the address it gets. The last test uses a bare TCP server instead, to see the first byte the
 * client sends.
 */
import assert from 'node:assert/strict'
import { once } from 'node:events'
import { createServer } from 'node:http'
import { type AddressInfo, createServer as createTcpServer } from 'node:net'
import { after, it } from 'node:test'
import { gzipSync } from 'node:zlib'
import { askServer, identifyServer, SERVICE } from './otherServers.ts'

/**
 * Each letter takes two bytes in UTF-8, so this is exactly 1,000,000 bytes: a limit of 1,000,000
 * accepts it and 999,999 does not.
 */
const LONG = 'ض'.repeat(500_000)

const PROGRAM = JSON.stringify({ data: { service: SERVICE } })

const other = createServer(({ url, headers }, res) => {
  // A request that would keep its connection open gets an empty text, which identifyServer reports
  // as a stranger.
  if (url === '/program/api/health') res.end(headers.connection === 'close' ? PROGRAM : '')
  else if (url === '/slow/api/health') res.write(PROGRAM)
  else if (url === '/page/api/health') res.end('<html>')
  else if (url === '/nothing') res.writeHead(304).end()
  else if (url === '/packed') res.writeHead(200, { 'Content-Encoding': 'gzip' }).end(gzipSync(LONG))
  else res.writeHead(400, { 'X-Said': 'so' }).end(LONG)
}).listen(0, '127.0.0.1')
await once(other, 'listening')
after(() => other.close().closeAllConnections())
const url = `http://127.0.0.1:${(other.address() as AddressInfo).port}`

it('askServer returns the whole response, or throws if it is too long', async () => {
  const answer = await askServer(url, 1_000_000, {})
  assert.deepEqual([answer.status, answer.headers.get('x-said'), await answer.text()], [400, 'so', LONG])
  assert.equal(await (await askServer(`${url}/packed`, 1_000_000, {})).text(), LONG)
  // A Response with status 304 must not have a body, so zero bytes have to become null.
  assert.equal((await askServer(`${url}/nothing`, 0, {})).status, 304)
  for (const path of ['', '/packed']) await assert.rejects(askServer(url + path, 999_999, {}), /longer than/)
})

it('this program is distinguished from other ones and from no response, without keeping the connection open', async () => {
  // `long` gets the 400 reply, whose 500,000 characters exceed the health limit of 65,536, so
  // reading it throws.
  const answers = { program: 'program', page: 'stranger', long: undefined }
  for (const [path, answer] of Object.entries(answers))
    assert.equal(await identifyServer(`${url}/${path}`), answer, path)
  // The right text arrives but the response never ends, so the timeout of 100 ms decides.
  assert.equal(await identifyServer(`${url}/slow`, 100), undefined)
  assert.equal(await identifyServer('http://127.0.0.1:1'), undefined)
})

it('an HTTPS address is requested over TLS', async () => {
  let firstByte: number | undefined
  const server = createTcpServer((socket) =>
    socket.once('data', (data: Buffer) => {
      firstByte = data[0]
      // Breaks off the handshake, so identifyServer fails at once instead of waiting for its
      // timeout.
      socket.destroy()
    }),
  ).listen(0, '127.0.0.1')
  await once(server, 'listening')
  await identifyServer(`https://127.0.0.1:${(server.address() as AddressInfo).port}`)
  server.close()
  // The first byte of every TLS handshake.
  assert.equal(firstByte, 0x16)
})
