/*
 * Whatever is written stands in the log of its database first. Moving it from there into the file takes as long as the disk
 * likes: a thread of its own does that, and nobody who saves something waits for it.
 */
import { Worker } from 'node:worker_threads'

/** Both threads see these numbers at once: whether the other one has files open, and how many databases have been closed so far. */
export const shared = { isHolding: 0, closings: 1 }

/** The files that have been open after so many closings. */
export interface Merge {
  paths: readonly string[]
  closings: number
}

const state = new Int32Array(new SharedArrayBuffer(8))
let thread: Worker | undefined

/** Merges the logs of open databases, as far as nobody is reading what was there before. */
export function mergeAside(paths: readonly string[]): void {
  thread ??= startThread()
  thread.postMessage({ paths, closings: Atomics.load(state, shared.closings) } satisfies Merge)
}

function startThread(): Worker {
  const worker = new Worker(new URL('./mergingThread.ts', import.meta.url), {
    workerData: state,
    execArgv: [],
  })
  const forget = (error?: Error) => {
    if (error instanceof Error) console.warn('[Database] Logs not merged:', error.message)
    if (thread !== worker) return
    thread = undefined
    // Whoever closes a file would wait for it for good.
    Atomics.store(state, shared.isHolding, 0)
  }
  worker.once('error', forget).once('exit', () => forget())
  worker.unref()
  return worker
}

/** Has the thread let go of all files, so that one can be closed and exchanged. It opens none again that it was told of before. */
export function endMerging(): void {
  Atomics.add(state, shared.closings, 1)
  if (Atomics.load(state, shared.isHolding)) thread?.postMessage({ paths: [], closings: 0 } satisfies Merge)
  while (Atomics.load(state, shared.isHolding)) Atomics.wait(state, shared.isHolding, 1)
}
