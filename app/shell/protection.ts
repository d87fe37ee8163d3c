import { powerShell } from './powerShell.ts'
import type { TextProtection } from './shell.ts'

const USE = 'Add-Type -AssemblyName System.Security; $bytes = [Convert]::FromBase64String($env:BYTES)'

const change = async (way: 'Protect' | 'Unprotect', bytes: Uint8Array): Promise<Buffer> => {
  const result = `[Security.Cryptography.ProtectedData]::${way}($bytes, $null, 'CurrentUser')`
  const answer = await powerShell(`${USE}; $answer = [Convert]::ToBase64String(${result})`, {
    BYTES: Buffer.from(bytes).toString('base64'),
  })
  return Buffer.from(answer, 'base64')
}

const ofWindows: TextProtection = {
  protect: (text) => change('Protect', Buffer.from(text)),
  unprotect: async (bytes) => (await change('Unprotect', bytes)).toString(),
}

/** Only Windows has such a thing that needs no questions to the user. */
export const textProtection = process.platform === 'win32' ? ofWindows : undefined
