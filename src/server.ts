import { enableCompileCache } from 'node:module'
import { setFlagsFromString } from 'node:v8'

// Modules imported after this line are compiled once and then read from the cache.
enableCompileCache()
// The server's files contain company data, so other users of this machine must not read them.
process.umask(0o077)
const { api } = await import('./api.ts')
const { copyOpenCompanies } = await import('./access/companyCopies.ts')
const { clearLeftovers } = await import('./backup/places.ts')
const { explainFailedStart } = await import('./backup/failedStart.ts')
const { makeRoom } = await import('./backup/daily.ts')
const { initDatabase } = await import('./db/bootstrap.ts')
const { closeDatabase, analyzeTables, checkpointInBackground } = await import('./db/connections.ts')
const { dataConfigService } = await import('./db/dataLocation.ts')
const { runSeed } = await import('./db/seed.ts')
const { sendDueInvoices } = await import('./einvoice/schedule.ts')
const { createFront } = await import('./http/front.ts')
const { setRequestListener, listen } = await import('./http/listen.ts')
const { createFailedStartListener } = await import('./http/failedStartListener.ts')
const { resolveHostTimezone } = await import('./platform/hostTimezone.ts')
const { prepareShutdown } = await import('./shutdown.ts')
const { runStartupStep, runStartupSteps } = await import('./startup.ts')
// By default V8 lets memory grow to four times the live data before it collects garbage. If the flag were set
// earlier, this process could not share the compile cache with others.
setFlagsFromString('--heap-growing-percent=50')

const NOTIFICATION_INTERVAL_MS = 900_000
// Short, because the write-ahead log grows for as long as users write without a pause.
const CHECKPOINT_INTERVAL_MS = 1000
const ANALYZE_INTERVAL_MS = 300_000
const EINVOICE_INTERVAL_MS = 60_000

// Opens the port first: if another server has it, this process ends before it touches that server's data.
const server = await listen()
try {
  resolveHostTimezone()
  clearLeftovers()
  makeRoom()
  console.log('--- Initializing VUVIDAZUR AZE Database ---')
  initDatabase()
  runSeed()
  copyOpenCompanies()
  // For other Windows users, and because the program's folder may have been moved since.
  if (dataConfigService.config.isConfigured) dataConfigService.saveConfig()
  runStartupSteps()
} catch (error) {
  console.error('[FATAL] The database cannot be used:', error)
  closeDatabase()
  prepareShutdown(server)
  setRequestListener(server, createFailedStartListener(explainFailedStart(error)))
  await new Promise(() => {})
}
analyzeTables({ isAtRest: true })

setInterval(() => runStartupStep('notifications', () => {}), NOTIFICATION_INTERVAL_MS).unref()
setInterval(checkpointInBackground, CHECKPOINT_INTERVAL_MS).unref()
setInterval(analyzeTables, ANALYZE_INTERVAL_MS).unref()
setInterval(sendDueInvoices, EINVOICE_INTERVAL_MS).unref()
prepareShutdown(server)
setRequestListener(server, createFront(api))

// An error in one request must not end the server for all workstations. What the request had written is
// rolled back.
process.on('uncaughtException', (error) => console.error('[Server] Unexpected error:', error))
// The program that reads this output may end first. Without a listener, the error of the closed pipe would be
// reported by writing to the same pipe.
for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {})
