import { enableCompileCache } from 'node:module'
import { setFlagsFromString } from 'node:v8'

// Whatever is imported after this line is compiled once and then read from the cache.
enableCompileCache()
// Whatever the server writes holds a company's data: nobody else on this machine may read it.
process.umask(0o077)
const { api } = await import('./api.ts')
const { clearLeftovers } = await import('./backup/places.ts')
const { explainFailedStart } = await import('./backup/wayBack.ts')
const { initDatabase } = await import('./db/bootstrap.ts')
const { closeDatabase, learnFromTables, mergeLogs } = await import('./db/connections.ts')
const { runSeed } = await import('./db/seed.ts')
const { sendDueInvoices } = await import('./einvoice/schedule.ts')
const { createFront } = await import('./http/front.ts')
const { answerWith, listen } = await import('./http/listen.ts')
const { explainObstacle } = await import('./http/obstacle.ts')
const { resolveHostTimezone } = await import('./platform/hostTimezone.ts')
const { endInOrder } = await import('./shutdown.ts')
const { runStartupStep, runStartupSteps } = await import('./startup.ts')
// Else the engine collects no garbage before the memory has grown to four times of what is in use. Said any earlier, it
// would keep other processes of this program from using what this one has compiled, and this one from using theirs.
setFlagsFromString('--heap-growing-percent=50')

const NOTIFICATION_INTERVAL_MS = 900_000
// Where people write without a pause, the log grows until the server merges the rest of it: what has come since.
const MERGE_INTERVAL_MS = 1000
const LEARNING_INTERVAL_MS = 300_000
const EINVOICE_INTERVAL_MS = 60_000

// Whoever finds the port taken goes without having touched the books, or the work, of the server that is there.
const server = await listen()
try {
  resolveHostTimezone()
  clearLeftovers()
  console.log('--- Initializing VUVIDAZUR AZE Database ---')
  initDatabase()
  runSeed()
} catch (error) {
  console.error('[FATAL] The database cannot be used:', error)
  closeDatabase()
  endInOrder(server)
  answerWith(server, explainObstacle(explainFailedStart(error)))
  await new Promise(() => {})
}
await runStartupSteps()
learnFromTables({ isAtRest: true })

setInterval(() => runStartupStep('notifications', () => {}), NOTIFICATION_INTERVAL_MS).unref()
setInterval(mergeLogs, MERGE_INTERVAL_MS).unref()
setInterval(learnFromTables, LEARNING_INTERVAL_MS).unref()
setInterval(sendDueInvoices, EINVOICE_INTERVAL_MS).unref()
endInOrder(server)
answerWith(server, createFront(api))

// One workstation's request must not end the work of all. What it had begun to write has been undone.
process.on('uncaughtException', (error) => console.error('[Server] Unexpected error:', error))
// Whoever reads the log may leave before us. That is no error to write into the log.
for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {})
