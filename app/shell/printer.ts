import { execFile } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { rmSync } from 'node:fs'
import { writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { retryWhileLocked } from '../../src/db/files.ts'

export async function printPdf(pdf: Uint8Array, deviceName: string): Promise<void> {
  const file = join(tmpdir(), `qorvelium_${randomUUID()}.pdf`)
  await writeFile(file, pdf, { mode: 0o600 })
  try {
    if (process.platform === 'win32') {
      const { default: printing } = await import('pdf-to-printer')
      await printing.print(file, { printer: deviceName || undefined })
    } else await printWithSystem(file, deviceName)
  } finally {
    retryWhileLocked(() => rmSync(file, { force: true }))
  }
}

async function printWithSystem(file: string, deviceName: string): Promise<void> {
  const printer = deviceName ? ['-d', deviceName] : []
  await promisify(execFile)('lp', [...printer, '--', file]).catch(({ stderr, message }) => {
    throw new Error(stderr?.trim() || message)
  })
}
