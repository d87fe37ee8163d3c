import { spawn } from 'node:child_process'
import { powerShell } from './powerShell.ts'

/** Some viewers hold up the command that opens them for as long as they are open. */
const LONGEST_OPENING_MS = 3000

/** Opens an address, a folder or a file with what the system has for it. */
export async function openWithSystem(target: string): Promise<void> {
  if (process.platform === 'win32')
    await powerShell('Start-Process -FilePath $env:TARGET', { TARGET: target })
  else await launch(process.platform === 'darwin' ? 'open' : 'xdg-open', target)
}

function launch(program: string, target: string): Promise<void> {
  return new Promise((resolve, reject) => {
    const child = spawn(program, [target], { stdio: 'ignore', detached: true })
    setTimeout(resolve, LONGEST_OPENING_MS).unref()
    child.on('error', reject)
    child.on('exit', (code) => {
      if (code === 0) resolve()
      else reject(new Error(`${program} has ended with ${code}.`))
    })
    child.unref()
  })
}
