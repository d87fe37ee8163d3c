/*
 * Runs backups, checks and restores in a worker thread, so that the server can answer other requests
 * meanwhile. One operation runs at a time, because each needs the whole database file; the others wait in a
 * queue.
 *
 * `create.ts` writes a backup and `validate.ts` checks one. A restore has two parts: `preparation.ts` prepares
 * the new files in the thread, then `restore.ts` exchanges the live files for them here.
 */
import { on } from 'node:events'
import { Worker } from 'node:worker_threads'
import { db } from '../db/connections.ts'
import { Refusal } from '../http/refusal.ts'
import type { BackupCreationResult } from './create.ts'
import { completeRestore, type RestoreResult } from './restore.ts'
import { type BackupProgress, type Operation, progressOf, type Stage } from './stages.ts'
import type { BackupValidationResult } from './validate.ts'
import type { Job, Message, Tasks } from './worker.ts'

let running: { operation: Operation; stage?: Stage; percent: number } | undefined
let lastOperation: Promise<unknown> = Promise.resolve()

/**
 * The running operation, if there is one. The percentage never decreases, although it is estimated from files
 * that are deleted again.
 */
export function getProgress(): BackupProgress | null {
  if (!running?.stage) return null
  const progress = progressOf(running.operation, running.stage)
  running.percent = Math.max(running.percent, progress.percent)
  return { ...progress, percent: running.percent }
}

/** Runs `createBackup` in the worker thread. */
export const createBackupInWorker = (destination = ''): Promise<BackupCreationResult> =>
  runExclusively('backup', () => runInWorker('createBackup', destination, db.getActivePath()))

/** Creates a backup before something that cannot be undone. Only for work that already runs exclusively. */
export const createSafetyBackupInWorker = (): Promise<BackupCreationResult> =>
  runInWorker('createBackup', '', db.getActivePath())

/** Runs `validateForRestore` in the worker thread. */
export const validateBackupInWorker = (file: string, password = ''): Promise<BackupValidationResult> =>
  runExclusively('validate', () => runInWorker('validateForRestore', file, password, db.getActivePath()))

/**
 * Does the same as `restoreBackup`, but only the last step, the exchange of the files, blocks other requests.
 * Data that users enter before that step is in the safety copy.
 */
export const restoreBackupInWorker = (file: string, password = ''): Promise<RestoreResult> =>
  runExclusivelyOnSameData('restore', async () =>
    completeRestore(await runInWorker('prepareRestore', file, password, db.getActivePath())),
  )

/** Runs `work` when all earlier operations on the database file have finished. */
function runExclusively<T>(operation: Operation | undefined, work: () => T | Promise<T>): Promise<T> {
  const turn = lastOperation.then(async () => {
    running = operation && { operation, percent: 0 }
    try {
      return await work()
    } finally {
      running = undefined
    }
  })
  lastOperation = turn.catch(() => {})
  return turn
}

/**
 * Like `runExclusively`, for work that replaces or moves the data. The user has confirmed it for the data
 * that was there when he asked, so it is refused if an earlier operation has replaced that data.
 */
export function runExclusivelyOnSameData<T>(
  operation: Operation | undefined,
  work: () => T | Promise<T>,
): Promise<T> {
  const requestedDatabase = db.getDatabase()
  return runExclusively(operation, () => {
    if (db.getDatabase() !== requestedDatabase)
      throw new Refusal(
        'استُبدلت بيانات هذا الخادم أو نُقلت أثناء انتظار هذا الطلب، فلم يُنفَّذ. يرجى مراجعة البيانات الحالية ثم إعادة المحاولة.',
        { status: 409 },
      )
    return work()
  })
}

const WORKER_IDLE_MS = 60_000

let thread: Worker | undefined
let endTimer: NodeJS.Timeout | undefined

async function runInWorker<Name extends keyof Tasks>(
  task: Name,
  ...args: Parameters<Tasks[Name]>
): Promise<ReturnType<Tasks[Name]>> {
  clearTimeout(endTimer)
  thread ??= startThread()
  const worker = thread
  const messages = on(worker, 'message', { close: ['exit'] }) as AsyncIterable<[Message]>
  worker.ref()
  worker.postMessage({ task, args } satisfies Job)
  try {
    for await (const [{ stage, result, refusal }] of messages) {
      if (stage && running) running.stage = stage
      if (refusal) throw new Refusal(refusal.message, refusal)
      if (result) return result as ReturnType<Tasks[Name]>
    }
    throw new Error(`The thread for "${task}" has ended without a result.`)
  } finally {
    worker.unref()
    endTimer = setTimeout(endThread, WORKER_IDLE_MS).unref()
  }
}

function endThread(): void {
  void thread?.terminate()
  thread = undefined
}

function startThread(): Worker {
  const worker = new Worker(new URL('./worker.ts', import.meta.url))
  const forget = () => {
    if (thread === worker) thread = undefined
  }
  return worker.once('error', forget).once('exit', forget)
}
