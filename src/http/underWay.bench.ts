/** How much memory the server takes while many look at a report of the large company. */
import { reportMemory } from '../../tests/bench.ts'
import { fillYear } from '../../tests/busyYear.ts'
import { ADMIN, COMPANY, startServer, tokenOf } from '../../tests/harness.ts'
import { insertRow } from '../db/rows.ts'

const AT_ONCE = 30
const MOST_BYTES = 1.5e9

/** One user alone may not ask for so much. */
const PARTNER = 'user_partner'

/** Lets the server say at its end how much memory it has had at most. */
const TELL = `process.on('exit',()=>console.log('KB:'+process.resourceUsage().maxRSS))`

fillYear()
insertRow('users', { id: PARTNER, company_id: COMPANY, name: 'هدى', username: 'huda', status: 'ACTIVE' })
insertRow('user_roles', { id: PARTNER, user_id: PARTNER, role_id: 'role_company_admin' })

const server = await startServer({
  NODE_OPTIONS: `--import=data:text/javascript,${encodeURIComponent(TELL)}`,
})

async function read(userId: string): Promise<void> {
  const headers = { Authorization: `Bearer ${tokenOf(userId)}` }
  const answer = await fetch(`${server.url}/api/tenant/warehouse-movements`, { headers })
  if (!answer.ok) throw new Error(`The report is answered with ${answer.status}.`)
  for await (const _ of answer.body ?? []);
}

await Promise.all(Array.from({ length: AT_ONCE }, (_, i) => read(i % 2 ? ADMIN : PARTNER)))
await server.stop()
const kilobytes = Number(/KB:(\d+)/.exec(server.output())?.[1])
reportMemory(
  `${AT_ONCE} requests for warehouse-movements at once are answered within 1.5 GB`,
  kilobytes * 1024,
  MOST_BYTES,
)
