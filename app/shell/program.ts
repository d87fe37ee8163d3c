import { spawn } from 'node:child_process'
import type { Program, RunningProgram } from './shell.ts'

/** What our programs end in order for; on Windows a signal would end them on the spot. */
const END = 'shutdown'

export function startProgram({ file, folder, env, printed, failed, ended }: Program): RunningProgram {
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
  child.on('error', ({ message }) => failed(message))
  child.on('exit', ended)
  return {
    stop: () => new Promise((told) => (child.connected ? child.send(END, () => told()) : told())),
  }
}
