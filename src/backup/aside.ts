/*
 * Backups of large companies take a while, in which everybody else goes on working: a thread of its own does the work, one
 * piece after the other, and tells how far it is.
 */
import { on } from 'node:events'
import { Worker } from 'node:worker_threads'
import { db } from '../db/connections.ts'
import { Refusal } from '../http/refusal.ts'
import type { BackupCreationResult } from './create.ts'
import { putInPlace, type RestoreResult } from './restore.ts'
import { type BackupProgress, type Operation, progressOf, type Stage } from './stages.ts'
import type { BackupValidationResult } from './validate.ts'
import type { Job, Message, Tasks } from './worker.ts'

let running: { operation: Operation; stage?: Stage; percent: number } | undefined
let last: Promise<unknown> = Promise.resolve()

/** What is being done now, if anything is. It never goes back, though files that tell how far it is are removed again. */
export function getProgress(): BackupProgress | null {
  if (!running?.stage) return null
  const progress = progressOf(running.operation, running.stage)
  running.percent = Math.max(running.percent, progress.percent)
  return { ...progress, percent: running.percent }
}

/** `createBackup`, while others go on working. */
export const createBackupAside = (destination = ''): Promise<BackupCreationResult> =>
  inTurn('backup', () => runAside('createBackup', destination, db.getActivePath()))

/** `validateForRestore`, while others go on working. */
export const validateBackupAside = (file: string, password = ''): Promise<BackupValidationResult> =>
  inTurn('validate', () => runAside('validateForRestore', file, password, db.getActivePath()))

/** `restoreBackup`, while others go on working until its last moment. What they have written is in the safety copy. */
export const restoreBackupAside = (file: string, password = ''): Promise<RestoreResult> =>
  inTurnWithSameData('restore', async () =>
    putInPlace(await runAside('stageBackup', file, password, db.getActivePath())),
  )

/** Does some work when nobody else is reading or replacing the database file. */
function inTurn<T>(operation: Operation | undefined, work: () => T | Promise<T>): Promise<T> {
  const turn = last.then(async () => {
    running = operation && { operation, percent: 0 }
    try {
      return await work()
    } finally {
      running = undefined
    }
  })
  last = turn.catch(() => {})
  return turn
}

/**
 * The same for what exchanges or moves the data. Its user has agreed to that with what was there when he asked: if
 * somebody else's turn has changed it, he has to look again.
 */
export function inTurnWithSameData<T>(
  operation: Operation | undefined,
  work: () => T | Promise<T>,
): Promise<T> {
  const asked = db.getDatabase()
  return inTurn(operation, () => {
    if (db.getDatabase() !== asked)
      throw new Refusal(
        'استُبدلت بيانات هذا الخادم أو نُقلت أثناء انتظار هذا الطلب، فلم يُنفَّذ. يرجى مراجعة البيانات الحالية ثم إعادة المحاولة.',
        { status: 409 },
      )
    return work()
  })
}

/** How long the thread stays for the next piece of work. */
const IDLE_MS = 60_000

let thread: Worker | undefined
let ending: NodeJS.Timeout | undefined

async function runAside<Name extends keyof Tasks>(
  task: Name,
  ...args: Parameters<Tasks[Name]>
): Promise<ReturnType<Tasks[Name]>> {
  clearTimeout(ending)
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
    ending = setTimeout(endThread, IDLE_MS).unref()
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
