import { existsSync, mkdirSync, readFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { writeFileAtomic } from '../../../src/db/files.ts'
import type { WorkstationKeys } from '../../../src/platform/orders/keys.ts'

/** The company whose people work here, and what its orders are read with. */
interface Kept extends Partial<WorkstationKeys> {
  companyId?: string
}

/** Remembers the workstation's company between runs, so that orders arrive before anybody has signed in. */
export class WorkstationCompany {
  readonly #path: string
  #kept: Kept

  constructor(path: string) {
    this.#path = path
    this.#kept = read(path)
  }

  get id(): string | undefined {
    return this.#kept.companyId
  }

  /** The settings of the installation count before what the central server has sent. */
  get keys(): Partial<WorkstationKeys> {
    const { QORVELIUM_RESET_SECRET, QORVELIUM_VERIFICATION_KEY } = process.env
    return {
      resetSecret: QORVELIUM_RESET_SECRET || this.#kept.resetSecret,
      verificationKey: QORVELIUM_VERIFICATION_KEY || this.#kept.verificationKey,
    }
  }

  /** The keys of one company are of no use to another. */
  remember(companyId: string): void {
    if (companyId !== this.id) this.#keep({ companyId })
  }

  rememberKeys({ resetSecret, verificationKey }: WorkstationKeys): void {
    const { keys } = this
    if (resetSecret !== keys.resetSecret || verificationKey !== keys.verificationKey)
      this.#keep({ companyId: this.id, resetSecret, verificationKey })
  }

  #keep(kept: Kept): void {
    this.#kept = kept
    try {
      mkdirSync(dirname(this.#path), { recursive: true })
      writeFileAtomic(this.#path, JSON.stringify(kept, null, 2), 0o600)
    } catch (error) {
      console.warn('[RemoteCommands] The company is remembered for this run only:', (error as Error).message)
    }
  }
}

function read(path: string): Kept {
  try {
    if (!existsSync(path)) return {}
    const kept: unknown = JSON.parse(readFileSync(path, 'utf8'))
    return kept && typeof kept === 'object' ? kept : {}
  } catch (error) {
    console.warn('[RemoteCommands] The company of the last run is not known:', (error as Error).message)
    return {}
  }
}
