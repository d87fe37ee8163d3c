import type { Server, ServerResponse } from 'node:http'
import { closeCentralDatabase } from './db/central.ts'
import { analyzeTables, closeDatabase } from './db/connections.ts'
import { closeStreams } from './http/events.ts'

/** Sent by the program that has started the server. On Windows a signal would kill the server at once. */
const HOST_MESSAGE = 'shutdown'

/** The time for answering open requests. Windows kills a program 5 s after its console has been closed. */
const ANSWER_TIMEOUT_MS = 4000

/**
 * Makes the server shut down cleanly when it is asked to: it first answers open requests, then closes the
 * databases, whose files are then complete and can be copied. If it is asked a second time, it drops the open
 * requests.
 */
export function prepareShutdown(server: Server): void {
  const open = new Set<ServerResponse>()
  let isEnding = false
  // The event `close` of the server would come too early, because it does not wait for connections at the address
  // in `HOST`.
  const endIfAnswered = () => isEnding && open.size === 0 && closeFiles()
  server.on('request', (_, res) => {
    open.add(res)
    res.on('close', () => {
      open.delete(res)
      endIfAnswered()
    })
  })

  const end = () => {
    if (isEnding) open.clear()
    isEnding = true
    server.close()
    closeStreams()
    endIfAnswered()
    setTimeout(closeFiles, ANSWER_TIMEOUT_MS)
  }
  process.on('SIGTERM', end).on('SIGINT', end)
  // On Windows this signal means that the console window is being closed. Elsewhere, servers may be started
  // to outlive their terminal.
  if (process.platform === 'win32') process.on('SIGHUP', end)
  process.on('message', (message) => message === HOST_MESSAGE && end())
  // Without the program that has started the server, nothing else would stop it.
  process.on('disconnect', () => isEnding || end())
}

function closeFiles(): void {
  analyzeTables({ isAtRest: true })
  closeDatabase()
  closeCentralDatabase()
  process.exit(0)
}
