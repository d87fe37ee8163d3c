import { spawn } from 'node:child_process'
import { setTimeout as pause } from 'node:timers/promises'
import type { ChildProgram, RunningProgram } from './shell.ts'

/** The message on which programs of this project shut down. On Windows a signal would kill them at once. */
const SHUTDOWN_MESSAGE = 'shutdown'

/** Requests that the program is still answering after this time are abandoned. */
const STOP_TIMEOUT_MS = 8000

export function startProgram({ file, folder, env, printed, failed, ended }: ChildProgram): RunningProgram {
  const child = spawn(process.execPath, [file], {
    cwd: folder,
    env,
    stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
    windowsHide: true,
  })
  for (const [stream, tell] of [
    [child.stdout, printed],
    [child.stderr, failed],
  ] as const)
    stream?.setEncoding('utf8').on('data', (text: string) => text.trim() && tell(text.trim()))
  const end = new Promise<void>((over) => {
    child.on('exit', (code) => {
      ended(code)
      over()
    })
    child.on('error', ({ message }) => {
      failed(message)
      if (child.pid === undefined) over()
    })
  })
  return {
    async stop() {
      if (child.connected) child.send(SHUTDOWN_MESSAGE, () => {})
      await Promise.race([end, pause(STOP_TIMEOUT_MS, undefined, { ref: false })])
    },
  }
}
