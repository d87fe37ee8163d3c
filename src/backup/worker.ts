/** The worker thread that runs backups, checks and restores. */
import { parentPort } from 'node:worker_threads'
import { Refusal } from '../http/refusal.ts'
import { createBackup } from './create.ts'
import { prepareRestore } from './preparation.ts'
import { onStage, type Stage } from './stages.ts'
import { validateForRestore } from './validate.ts'

const tasks = { createBackup, validateForRestore, prepareRestore }

export type Tasks = typeof tasks

export interface Job {
  task: keyof Tasks
  args: readonly unknown[]
}

export interface Message {
  stage?: Stage
  result?: object
  refusal?: { message: string; status: number; code?: string }
}

const send = (message: Message) => parentPort?.postMessage(message)

onStage((stage) => send({ stage }))

parentPort?.on('message', ({ task, args }: Job) => {
  try {
    send({ result: (tasks[task] as (...args: readonly unknown[]) => object)(...args) })
  } catch (error) {
    // Any other error is a defect. It ends the thread, and the caller's promise is rejected.
    if (!(error instanceof Refusal)) throw error
    const { message, status, code } = error
    send({ refusal: { message, status, ...(code ? { code } : {}) } })
  }
})
