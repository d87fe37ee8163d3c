import { execFile } from 'node:child_process'
import { promisify } from 'node:util'

const run = promisify(execFile)

/** PowerShell can take some seconds to start on an old computer. */
const ANSWER_TIMEOUT_MS = 30_000

/**
 * Runs a script and returns what it assigns to `$answer`. Outside values are passed as `$env:NAME` and never
 * become part of the script. The answer is sent in Base64, because consoles garble Arabic. With `asksUser`
 * there is no time limit.
 */
export async function powerShell(
  script: string,
  values: Record<string, string> = {},
  { asksUser = false } = {},
): Promise<string> {
  const fullScript = `[Console]::OutputEncoding = New-Object Text.UTF8Encoding $false
$ErrorActionPreference = 'Stop'; $ProgressPreference = 'SilentlyContinue'
${script}
[Convert]::ToBase64String([Text.Encoding]::UTF8.GetBytes([string]$answer))`
  const encoded = Buffer.from(fullScript, 'utf16le').toString('base64')
  const options = ['-NoProfile', '-STA', '-OutputFormat', 'Text', '-EncodedCommand', encoded]
  const answer = run('powershell', options, {
    env: { ...process.env, ...values },
    timeout: asksUser ? 0 : ANSWER_TIMEOUT_MS,
    windowsHide: true,
  })
  // PowerShell would wait for the end of its input.
  answer.child.stdin?.end()
  const { stdout } = await answer.catch(({ stderr, killed, message }) => {
    throw new Error(stderr?.trim().split('\n')[0] || (killed ? 'PowerShell gives no answer.' : message))
  })
  return Buffer.from(stdout, 'base64').toString()
}
