import type { Server, ServerResponse } from 'node:http'
import { closeCentralDatabase } from './db/central.ts'
import { closeDatabase, learnFromTables } from './db/connections.ts'
import { closeStreams } from './http/events.ts'

/** What the program that has started the server sends it. On Windows a signal would end it on the spot. */
const HOST_MESSAGE = 'shutdown'

/** How long those who are being served may take. Windows ends a program 5 s after its console has been closed. */
const LAST_ANSWERS_MS = 4000

/**
 * Lets the server end in order when it is told to: whoever is being served gets his answer, and then the databases
 * stand in their files whole, so that these can be copied. Whoever tells it twice is in a hurry.
 */
export function endInOrder(server: Server): void {
  const open = new Set<ServerResponse>()
  let isEnding = false
  // Browsers keep connections that nobody needs, and the server would wait for them.
  const hangUp = () => isEnding && open.size === 0 && server.closeAllConnections()
  server.on('request', (_, res) => {
    open.add(res)
    res.on('close', () => {
      open.delete(res)
      hangUp()
    })
  })

  const end = () => {
    if (isEnding) open.clear()
    isEnding = true
    server.close(closeFiles)
    closeStreams()
    hangUp()
    setTimeout(() => server.closeAllConnections(), LAST_ANSWERS_MS)
  }
  process.on('SIGTERM', end).on('SIGINT', end)
  // There it says that the window of the console is being closed. Elsewhere some servers are started to outlast that.
  if (process.platform === 'win32') process.on('SIGHUP', end)
  process.on('message', (message) => message === HOST_MESSAGE && end())
  // Without its host, however that has ended, nobody could end the server any more.
  process.on('disconnect', () => isEnding || end())
}

function closeFiles(): void {
  learnFromTables({ isAtRest: true })
  closeDatabase()
  closeCentralDatabase()
  process.exit(0)
}
