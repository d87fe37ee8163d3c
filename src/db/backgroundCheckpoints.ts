/*
 * Writes go to the write-ahead log first. A worker thread checkpoints the log into the database file, because
 * that can take long on a slow disk and would delay the request that triggers it.
 */
import { Worker } from 'node:worker_threads'

/**
 * Indexes into the `Int32Array` that both threads share: whether the worker has files open, and how many
 * times databases have been closed and logs merged.
 */
export const stateIndex = { hasOpenFiles: 0, closings: 1, checkpoints: 2 }

/** A request to the worker. It is out of date once the number of closings has changed. */
export interface CheckpointRequest {
  paths: readonly string[]
  closings: number
}

const state = new Int32Array(new SharedArrayBuffer(12))
let thread: Worker | undefined

/** Changes with each checkpoint, after which SQLite may begin a log anew. */
export const checkpointCount = (): number => Atomics.load(state, stateIndex.checkpoints)

/** Starts a checkpoint of open databases in the worker. It skips log pages that a reader still needs. */
export function startCheckpoint(paths: readonly string[]): void {
  thread ??= startThread()
  thread.postMessage({
    paths,
    closings: Atomics.load(state, stateIndex.closings),
  } satisfies CheckpointRequest)
}

function startThread(): Worker {
  const worker = new Worker(new URL('./checkpointThread.ts', import.meta.url), {
    workerData: state,
    execArgv: [],
  })
  const forget = (error?: Error) => {
    if (error instanceof Error) console.warn('[Database] Logs not merged:', error.message)
    if (thread !== worker) return
    thread = undefined
    // Otherwise `stopCheckpoints` would wait forever for the ended thread.
    Atomics.store(state, stateIndex.hasOpenFiles, 0)
  }
  worker.once('error', forget).once('exit', () => forget())
  worker.unref()
  return worker
}

/**
 * Waits until the worker has closed all files, so that they can be closed here and replaced. Earlier requests
 * become void, so the worker does not open the files again.
 */
export function stopCheckpoints(): void {
  Atomics.add(state, stateIndex.closings, 1)
  if (Atomics.load(state, stateIndex.hasOpenFiles))
    thread?.postMessage({ paths: [], closings: 0 } satisfies CheckpointRequest)
  while (Atomics.load(state, stateIndex.hasOpenFiles)) Atomics.wait(state, stateIndex.hasOpenFiles, 1)
}
