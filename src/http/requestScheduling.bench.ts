/** Measures the server's memory while many users open a report of a large company. */
import { once } from 'node:events'
import { get, type IncomingMessage } from 'node:http'
import { reportMemory } from '../../tests/bench.ts'
import { fillYear } from '../../tests/busyYear.ts'
import { startServer, tokenOf } from '../../tests/harness.ts'

const AT_ONCE = 30
const MOST_BYTES = 1.5e9

/** Makes the server print its peak memory usage when it ends. */
const PRINT_PEAK_MEMORY = `process.on('exit',()=>console.log('KB:'+process.resourceUsage().maxRSS))`

fillYear()

const server = await startServer({
  NODE_OPTIONS: `--import=data:text/javascript,${encodeURIComponent(PRINT_PEAK_MEMORY)}`,
})

/** Does not use `fetch`, because that would time out: the last request waits for minutes. */
async function read(): Promise<void> {
  const headers = { Authorization: `Bearer ${tokenOf()}`, 'Accept-Encoding': 'gzip' }
  const request = get(`${server.url}/api/tenant/warehouse-movements`, { headers, agent: false })
  const [answer] = (await once(request, 'response')) as [IncomingMessage]
  if (answer.statusCode !== 200) throw new Error(`The report is answered with ${answer.statusCode}.`)
  for await (const _ of answer);
}

await Promise.all(Array.from({ length: AT_ONCE }, read))
await server.stop()
const kilobytes = Number(/KB:(\d+)/.exec(server.output())?.[1])
reportMemory(
  `${AT_ONCE} requests for warehouse-movements at once are answered within 1.5 GB`,
  kilobytes * 1024,
  MOST_BYTES,
)
