import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import { nowUtc } from '../../core/dates.ts'
import { statOf } from '../../src/db/files.ts'
import type { DesktopShell } from '../shell/shell.ts'
import { JsonFile } from './jsonFile.ts'

export const VERSION = '1.0.0'

interface InstallationRecord {
  installId: string
  installedAt: string
  /** The modification time of the program file in milliseconds; 0 if it is unknown. */
  binaryMtime: number
  version: string
}

type Program = Pick<DesktopShell, 'programFile' | 'isInstalled'>

/** Modification times of the same file may differ by this much. */
const SAME_FILE_MS = 1000

/**
 * Identifies the installation. A re-installation gets a new id, so that it does not offer the users whom the
 * previous one has remembered.
 */
export class Installation {
  readonly #folder: string
  readonly #program: Program
  readonly #file: JsonFile<InstallationRecord>

  constructor(folder: string, program: Program) {
    this.#folder = folder
    this.#program = program
    this.#file = new JsonFile(join(folder, 'installation.json'))
  }

  getInstallationId(): string {
    try {
      const record = this.#file.read()
      if (!record?.installId) return this.#renew()
      if (!this.#isReplaced(record.binaryMtime)) return record.installId
      console.log('[QORVELIUM Desktop] A fresh re-installation was detected.')
      this.#forgetIdentity()
      return this.#renew()
    } catch {
      return 'install_default'
    }
  }

  get #programTime(): number {
    return Math.trunc(statOf(this.#program.programFile)?.mtimeMs ?? 0)
  }

  #isReplaced(before = 0): boolean {
    const now = this.#programTime
    return this.#program.isInstalled && before !== 0 && now !== 0 && Math.abs(now - before) > SAME_FILE_MS
  }

  #renew(): string {
    const installId = randomUUID()
    this.#file.write({
      installId,
      installedAt: nowUtc(),
      binaryMtime: this.#programTime,
      version: VERSION,
    })
    return installId
  }

  #forgetIdentity(): void {
    try {
      new JsonFile(join(this.#folder, 'remembered-identity.json')).remove()
    } catch {
      // The file names the previous installation and is ignored from now on.
    }
  }
}
