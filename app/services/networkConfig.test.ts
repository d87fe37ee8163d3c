/*
 * Tests DesktopNetworkConfig with real files in temporary folders and a real HTTP server on this
 * computer. All tests but the one about other Windows users share one network object and its
 * folder, so what one test saves is still there in the next. Environment variables are read anew
 * on each load, so a test that sets one has to delete it again.
 */
import assert from 'node:assert/strict'
import { once } from 'node:events'
import { mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { hostname } from 'node:os'
import { join } from 'node:path'
import { after, it } from 'node:test'
import { pairingCodeOf } from '../../core/pairing.ts'
import { appPaths } from '../../src/db/paths.ts'
import { lanAddresses } from '../../src/http/lan.ts'
import { DesktopNetworkConfig, type NetworkChoice } from './networkConfig.ts'

/**
 * Holds only while PORT is not set, since the address of the own server is built from that
 * variable.
 */
const OWN = 'http://localhost:3000'
const folder = mkdtempSync(join(appPaths().home, 'network-'))
/**
 * The folder is passed as a function, which is called when the file is first needed.
 */
const network = new DesktopNetworkConfig(() => folder)

it('stores the server of a workstation in a consistent form', () => {
  // A port of -5 falls back to 3000. A given serverUrl wins over host and port. 'CLIENT' in
  // capitals is not 'client', so the mode becomes server and the address its own, though host and
  // port are kept.
  const cases: [NetworkChoice, string, number, string][] = [
    [
      { mode: 'client', serverHost: ' https://192.168.1.20:3000 ', serverPort: '3000' },
      '192.168.1.20',
      3000,
      'http://192.168.1.20:3000',
    ],
    [{ mode: 'client', serverHost: 'pc-1', serverPort: -5 }, 'pc-1', 3000, 'http://pc-1:3000'],
    [{ mode: 'client', serverHost: 'pc-1', serverUrl: ' pc-2:81 ' }, 'pc-1', 3000, 'http://pc-2:81'],
    [{ mode: 'CLIENT', serverHost: 'pc-1', serverPort: 81, serverUrl: 'http://pc-2' }, 'pc-1', 81, OWN],
  ]
  for (const [choice, serverHost, serverPort, serverUrl] of cases) {
    const result = network.save(choice)
    // The time of saving differs on each run, so it is left out of the comparison. A failed save
    // gives an empty object, which fails it.
    const { updatedAt, ...config } = result.success ? result.config : {}
    const mode = choice.mode === 'client' ? 'client' : 'server'
    assert.deepEqual(config, { mode, serverHost, serverPort, serverUrl, centralApiUrl: OWN })
    assert.equal(new DesktopNetworkConfig(() => folder).load().serverUrl, serverUrl)
  }
  // A number has no trim method. The resulting error must come back as a result and not be thrown.
  assert.equal(network.save({ serverHost: 7 as unknown as string }).success, false)
})

it('environment variables take precedence over the file and are never written to it', () => {
  network.save({ mode: 'client', serverHost: 'pc-1' })
  // The stored central address is still the default, which counts as not set, so the chosen server
  // takes its place.
  assert.equal(network.getCentralApiUrl(), 'http://pc-1:3000')
  process.env.QORVELIUM_SERVER_URL = 'http://pc-9'
  process.env.QORVELIUM_CENTRAL_API_URL = 'https://central.example'
  assert.deepEqual(
    [network.load().serverUrl, network.getCentralApiUrl()],
    ['http://pc-9', 'https://central.example'],
  )
  delete process.env.QORVELIUM_SERVER_URL
  delete process.env.QORVELIUM_CENTRAL_API_URL
  assert.equal(network.load().serverUrl, 'http://pc-1:3000')
  writeFileSync(network.getConfigPath(), '{ damaged')
  // This object remembers the last record it read or saved. The new one below has only the
  // defaults to fall back on.
  assert.equal(network.load().serverUrl, 'http://pc-1:3000')
  assert.equal(new DesktopNetworkConfig(() => folder).load().serverUrl, OWN)
})

it('applies to other Windows users of the computer until they choose a server, but not in a copied program', () => {
  const shared = mkdtempSync(join(appPaths().home, 'shared-'))
  const networkOf = (user: string) => new DesktopNetworkConfig(() => join(shared, user), shared)
  networkOf('mona').save({ mode: 'client', serverHost: 'pc-1' })
  assert.equal(networkOf('ahmed').load().serverUrl, 'http://pc-1:3000')
  networkOf('ahmed').save({ mode: 'client', serverHost: 'pc-2' })
  // The shared file now names pc-2, but mona has a file of her own, which is read first.
  assert.equal(networkOf('mona').load().serverUrl, 'http://pc-1:3000')

  const [file = ''] = readdirSync(shared).filter((name) => name.endsWith('.json'))
  const record = JSON.parse(readFileSync(join(shared, file), 'utf8'))
  // With another computer's name in it, the shared record is ignored, and sara, who has no file,
  // gets the defaults.
  writeFileSync(join(shared, file), JSON.stringify({ ...record, computer: 'another' }))
  assert.equal(networkOf('sara').load().serverUrl, OWN)
})

it("refuses the workstation's own address as that of another server, on any port", async (test) => {
  test.after(() => delete process.env.PORT)
  const own = [
    hostname(),
    `${hostname()}.local`,
    'localhost',
    ...lanAddresses().map(({ address }) => address),
  ]
  for (const port of [3000, 4100]) {
    // Undoes the client choice that the end of the previous round saved.
    network.save({ mode: 'server' })
    if (port !== 3000) process.env.PORT = String(port)
    assert.equal(network.load().serverUrl, `http://localhost:${port}`)
    for (const serverHost of own) {
      const refused = network.save({ mode: 'client', serverHost, serverPort: port })
      // If the save succeeds, the text is 'false', which does not match either.
      assert.match(String('error' in refused && refused.error), /عنوان هذا الجهاز نفسه/, serverHost)
      const code = pairingCodeOf({ host: serverHost, port, companyId: null, companyName: null, ts: 7 })
      for (const text of [
        serverHost === own[0] ? `${serverHost}:${port}` : `http://${serverHost}:${port}/`,
        code,
      ])
        assert.equal((await network.testConnection(text)).success, false, text)
    }
    // Another server may run on this computer, on a different port.
    assert.equal(network.save({ mode: 'client', serverHost: 'localhost', serverPort: 3100 }).success, true)
  }
})

it('tests a server by its address or its pairing code', async () => {
  // The handler reads status and health on each request, so assigning them later changes the
  // answers of the running server.
  let status: object | undefined = {
    data: { company: { name: 'النيل', currency: 'EGP' }, isConfigured: true },
  }
  let health = 200
  const server = createServer((req, res) => {
    if (req.url === '/api/health') res.writeHead(health).end()
    else if (status) res.end(JSON.stringify(status))
    else res.writeHead(404).end()
  }).listen(0, '127.0.0.1')
  after(() => server.close())
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  const address = `127.0.0.1:${port}`
  // One of these codes contains a slash, as the codes of many Arabic names do.
  const codes = ['c', 'co', 'com'].map((companyId) =>
    pairingCodeOf({ host: '127.0.0.1', port, companyId, companyName: 'شركة الأفق؟؟؟', ts: 7 }),
  )
  // Without a slash in one of the codes, the loop below would not test that case.
  assert.ok(codes.some((code) => code.includes('/')))
  for (const text of [` ${address}/ `, ...codes]) {
    const { success, url, message } = await network.testConnection(text)
    assert.deepEqual([success, url], [true, `http://${address}`])
    assert.equal(message, 'تم التحقق بنجاح من الخادم: منشأة "النيل" (العملة: EGP).')
  }
  // The status route now answers 404, so the test of the connection falls back to the health
  // route.
  status = undefined
  assert.equal((await network.testConnection(address)).success, true)
  health = 503
  assert.match((await network.testConnection(address)).message, /^استجاب الخادم برمز الحالة 503\./)
  // Ends connections that are kept open, so the next request cannot reuse one and has to fail.
  server.closeAllConnections()
  server.close()
  assert.match((await network.testConnection(address)).message, /^تعذر الوصول/)
  assert.match((await network.testConnection()).message, /^يرجى إدخال/)
})
