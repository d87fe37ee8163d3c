/** The worker thread that `db/backgroundCheckpoints.ts` starts. */
import { closeSync, fsyncSync, openSync } from 'node:fs'
import { parentPort, workerData } from 'node:worker_threads'
import Database from 'better-sqlite3'
import { type CheckpointRequest, stateIndex } from './backgroundCheckpoints.ts'

const state: Int32Array<SharedArrayBuffer> = workerData

/** Kept open, because virus scanners read a file completely each time it is closed after a write. */
const files = new Map<string, Database.Database>()
/** The descriptors of the logs that `syncLog` has opened. */
const logs = new Map<string, number>()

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
    const [merged] = file.pragma('wal_checkpoint(PASSIVE)') as { log: number; checkpointed: number }[]
    Atomics.add(state, stateIndex.checkpoints, 1)
    if (merged && merged.checkpointed < merged.log) syncLog(path)
    failing.delete(path)
  } catch (error) {
    if (!failing.has(path)) console.warn('[Database] Log not merged:', (error as Error).message)
    failing.add(path)
  }
}

/**
 * While another process reads the database, for example for a backup, SQLite neither merges the log nor writes it to the
 * disk. A power cut would then undo all work since the reader began.
 */
function syncLog(path: string): void {
  const log = logs.get(path) ?? openSync(`${path}-wal`, 'r+')
  logs.set(path, log)
  fsyncSync(log)
}

function closeFiles(): void {
  // First, because Windows doesn't delete an open log.
  for (const log of logs.values()) closeSync(log)
  logs.clear()
  const open = [...files.values()]
  files.clear()
  for (const file of open) file.close()
}
