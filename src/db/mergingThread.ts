/** The thread of `merging.ts`. */
import { parentPort, workerData } from 'node:worker_threads'
import Database from 'better-sqlite3'
import { type Merge, shared } from './merging.ts'

const state: Int32Array<SharedArrayBuffer> = workerData

parentPort?.on('message', ({ paths, closings }: Merge) => {
  for (const path of paths) {
    Atomics.store(state, shared.isMerging, 1)
    try {
      if (Atomics.load(state, shared.closings) === closings) merge(path)
    } catch (error) {
      console.warn('[Database] Log not merged:', (error as Error).message)
    } finally {
      Atomics.store(state, shared.isMerging, 0)
      Atomics.notify(state, shared.isMerging)
    }
  }
})

function merge(path: string): void {
  const file = new Database(path, { fileMustExist: true })
  try {
    file.pragma('wal_checkpoint(PASSIVE)')
  } finally {
    file.close()
  }
}
