/*
 * Opens a target with the program that the operating system has chosen for it.
 */
import { spawn } from 'node:child_process'
import { powerShell } from './powerShell.ts'

/** Some viewers keep the command that opens them running until they are closed. */
const OPEN_TIMEOUT_MS = 3000

export async function openWithSystem(target: string): Promise<void> {
  // The target travels in an environment variable, so PowerShell does not read its characters as
  // code.
  if (process.platform === 'win32')
    await powerShell('Start-Process -FilePath $env:TARGET', { TARGET: target })
  else await launch(process.platform === 'darwin' ? 'open' : 'xdg-open', target)
}

function launch(program: string, target: string): Promise<void> {
  return new Promise((resolve, reject) => {
    const child = spawn(program, [target], { stdio: 'ignore', detached: true })
    // The first outcome counts: a failure within this time rejects, and a later one changes
    // nothing. `unref` lets the program end without waiting for the timer.
    setTimeout(resolve, OPEN_TIMEOUT_MS).unref()
    child.on('error', reject)
    child.on('exit', (code) => {
      if (code === 0) resolve()
      else reject(new Error(`${program} has ended with ${code}.`))
    })
    child.unref()
  })
}
