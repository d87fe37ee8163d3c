/** The thread of `merging.ts`. */
import { parentPort, workerData } from 'node:worker_threads'
import Database from 'better-sqlite3'
import { type Merge, shared } from './merging.ts'

const state: Int32Array<SharedArrayBuffer> = workerData

/** They stay open: virus scanners read through whatever is closed after it has been written. */
const files = new Map<string, Database.Database>()

/** The files whose logs could not be merged the last time. A disk stays full for hours, and is told of once. */
const failing = new Set<string>()

parentPort?.on('message', ({ paths, closings }: Merge) => {
  Atomics.store(state, shared.isHolding, 1)
  try {
    for (const path of paths) if (Atomics.load(state, shared.closings) === closings) merge(path)
    if (Atomics.load(state, shared.closings) !== closings) letGo()
  } finally {
    Atomics.store(state, shared.isHolding, Math.sign(files.size))
    Atomics.notify(state, shared.isHolding)
  }
})

function merge(path: string): void {
  try {
    const file = files.get(path) ?? new Database(path, { fileMustExist: true })
    files.set(path, file)
    file.pragma('wal_checkpoint(PASSIVE)')
    failing.delete(path)
  } catch (error) {
    if (!failing.has(path)) console.warn('[Database] Log not merged:', (error as Error).message)
    failing.add(path)
  }
}

function letGo(): void {
  const open = [...files.values()]
  files.clear()
  for (const file of open) file.close()
}
