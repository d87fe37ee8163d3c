/** Encrypts texts so that only the current Windows user can read them. */
import { powerShell } from './powerShell.ts'
import type { TextProtection } from './shell.ts'

type Way = 'Protect' | 'Unprotect'

async function convert(way: Way, texts: readonly Uint8Array[]): Promise<Buffer[]> {
  const answer = await powerShell(
    `Add-Type -AssemblyName System.Security
$changed = $env:TEXTS -split ',' | ForEach-Object {
  $bytes = [Convert]::FromBase64String($_)
  [Convert]::ToBase64String([Security.Cryptography.ProtectedData]::${way}($bytes, $null, 'CurrentUser'))
}
$answer = $changed -join ','`,
    { TEXTS: texts.map((text) => Buffer.from(text).toString('base64')).join(',') },
  )
  return answer.split(',').map((text) => Buffer.from(text, 'base64'))
}

/**
 * PowerShell takes a second or more to start, so texts that arrive at the same moment are converted in one
 * run.
 */
function batchConversions(way: Way): (text: Uint8Array) => Promise<Buffer> {
  let waiting: Uint8Array[] = []
  let run: Promise<Buffer[]> | undefined
  const start = async () => {
    await undefined
    const texts = waiting
    waiting = []
    run = undefined
    return convert(way, texts)
  }
  return async (text) => {
    const index = waiting.push(text) - 1
    run ??= start()
    return (await run)[index] ?? Buffer.alloc(0)
  }
}

function windowsProtection(): TextProtection {
  const protect = batchConversions('Protect')
  const unprotect = batchConversions('Unprotect')
  return {
    protect: (text) => protect(Buffer.from(text)),
    unprotect: async (bytes) => (await unprotect(bytes)).toString(),
  }
}

/** Only Windows can do this without asking the user. */
export const textProtection = process.platform === 'win32' ? windowsProtection() : undefined
