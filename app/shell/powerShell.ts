import { execFile } from 'node:child_process'
import { promisify } from 'node:util'

const run = promisify(execFile)

/**
 * Gives what a script puts into `$answer`. Whatever comes from outside reaches it as `$env:NAME` and never becomes
 * part of the script. The answer travels in Base64, since consoles garble Arabic.
 */
export async function powerShell(script: string, values: Record<string, string> = {}): Promise<string> {
  const whole = `$ErrorActionPreference = 'Stop'; $ProgressPreference = 'SilentlyContinue'
${script}
[Convert]::ToBase64String([Text.Encoding]::UTF8.GetBytes([string]$answer))`
  const encoded = Buffer.from(whole, 'utf16le').toString('base64')
  const options = ['-NoProfile', '-STA', '-OutputFormat', 'Text', '-EncodedCommand', encoded]
  const { stdout } = await run('powershell', options, {
    env: { ...process.env, ...values },
    windowsHide: true,
  }).catch(({ stderr, message }) => {
    throw new Error(stderr?.trim().split('\n')[0] || message)
  })
  return Buffer.from(stdout, 'base64').toString()
}
