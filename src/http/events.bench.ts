import { once } from 'node:events'
import { createServer, type ServerResponse } from 'node:http'
import { type AddressInfo, connect } from 'node:net'
import { compare } from '../../tests/bench.ts'
import { broadcast, subscribe } from './events.ts'

const PAGES = 200
const event = { type: 'RECORD_MUTATED', module: 'SALES', action: 'CREATE_INVOICE', userName: 'كريم منصور' }

const streams: ServerResponse[] = []
const server = createServer((_req, res) => {
  subscribe(res, 'company')
  streams.push(res)
})
await once(server.listen(0, '127.0.0.1'), 'listening')
const { port } = server.address() as AddressInfo
const pages = Array.from({ length: PAGES }, () => connect(port, '127.0.0.1').resume())
for (const page of pages) page.write('GET / HTTP/1.1\r\nHost: x\r\n\r\n')
while (streams.length < PAGES) await new Promise(setImmediate)

compare(
  `an event to ${PAGES} open pages`,
  () => broadcast('company', event),
  () => {
    const frame = `data: ${JSON.stringify({ ...event, timestamp: new Date().toISOString() })}\n\n`
    for (const res of streams) res.write(frame)
  },
  1.5,
)

for (const page of pages) page.destroy()
server.close()
