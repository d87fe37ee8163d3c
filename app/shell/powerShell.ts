import { execFile } from 'node:child_process'
import { promisify } from 'node:util'

const run = promisify(execFile)

/** PowerShell itself may need some seconds to start on an old computer. */
const LONGEST_ANSWER_MS = 30_000

/**
 * Gives what a script puts into `$answer`. Whatever comes from outside reaches it as `$env:NAME` and never becomes
 * part of the script. The answer travels in Base64, since consoles garble Arabic. A script that asks the user something
 * gives him all the time that he wants.
 */
export async function powerShell(
  script: string,
  values: Record<string, string> = {},
  { asksUser = false } = {},
): Promise<string> {
  const whole = `[Console]::OutputEncoding = New-Object Text.UTF8Encoding $false
$ErrorActionPreference = 'Stop'; $ProgressPreference = 'SilentlyContinue'
${script}
[Convert]::ToBase64String([Text.Encoding]::UTF8.GetBytes([string]$answer))`
  const encoded = Buffer.from(whole, 'utf16le').toString('base64')
  const options = ['-NoProfile', '-STA', '-OutputFormat', 'Text', '-EncodedCommand', encoded]
  const answer = run('powershell', options, {
    env: { ...process.env, ...values },
    timeout: asksUser ? 0 : LONGEST_ANSWER_MS,
    windowsHide: true,
  })
  // It would wait for more of its input.
  answer.child.stdin?.end()
  const { stdout } = await answer.catch(({ stderr, killed, message }) => {
    throw new Error(stderr?.trim().split('\n')[0] || (killed ? 'PowerShell gives no answer.' : message))
  })
  return Buffer.from(stdout, 'base64').toString()
}
