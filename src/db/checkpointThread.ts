/** The worker thread that `db/backgroundCheckpoints.ts` starts. */
import { parentPort, workerData } from 'node:worker_threads'
import Database from 'better-sqlite3'
import { type CheckpointRequest, stateIndex } from './backgroundCheckpoints.ts'

const state: Int32Array<SharedArrayBuffer> = workerData

/** Kept open, because virus scanners read a file completely each time it is closed after a write. */
const files = new Map<string, Database.Database>()

/**
 * Files whose last checkpoint failed. Only the first failure is logged, since a disk can stay full for hours.
 */
const failing = new Set<string>()

parentPort?.on('message', ({ paths, closings }: CheckpointRequest) => {
  Atomics.store(state, stateIndex.hasOpenFiles, 1)
  try {
    for (const path of paths) if (Atomics.load(state, stateIndex.closings) === closings) checkpoint(path)
    if (Atomics.load(state, stateIndex.closings) !== closings) closeFiles()
  } finally {
    Atomics.store(state, stateIndex.hasOpenFiles, Math.sign(files.size))
    Atomics.notify(state, stateIndex.hasOpenFiles)
  }
})

function checkpoint(path: string): void {
  try {
    const file = files.get(path) ?? new Database(path, { fileMustExist: true })
    files.set(path, file)
    file.pragma('wal_checkpoint(PASSIVE)')
    Atomics.add(state, stateIndex.checkpoints, 1)
    failing.delete(path)
  } catch (error) {
    if (!failing.has(path)) console.warn('[Database] Log not merged:', (error as Error).message)
    failing.add(path)
  }
}

function closeFiles(): void {
  const open = [...files.values()]
  files.clear()
  for (const file of open) file.close()
}
