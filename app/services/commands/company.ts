import type { WorkstationKeys } from '../../../src/platform/commands/keys.ts'
import { JsonFile } from '../jsonFile.ts'

/** The company that uses this workstation, and the keys for its commands. */
interface StoredCompany extends Partial<WorkstationKeys> {
  companyId?: string
}

/** Remembers the workstation's company between runs, so that commands are fetched before a user signs in. */
export class WorkstationCompany {
  readonly #file: JsonFile<StoredCompany>
  #kept: StoredCompany

  constructor(path: string) {
    this.#file = new JsonFile(path)
    this.#kept = this.#read()
  }

  get id(): string | undefined {
    return this.#kept.companyId
  }

  /** Environment variables take precedence over the keys that the central server has sent. */
  get keys(): Partial<WorkstationKeys> {
    const { QORVELIUM_RESET_SECRET, QORVELIUM_VERIFICATION_KEY } = process.env
    return {
      resetSecret: QORVELIUM_RESET_SECRET || this.#kept.resetSecret,
      verificationKey: QORVELIUM_VERIFICATION_KEY || this.#kept.verificationKey,
    }
  }

  /** Another company needs other keys, so the old ones are dropped. */
  remember(companyId: string): void {
    if (companyId !== this.id) this.#save({ companyId })
  }

  rememberKeys({ resetSecret, verificationKey }: WorkstationKeys): void {
    const { keys } = this
    if (resetSecret !== keys.resetSecret || verificationKey !== keys.verificationKey)
      this.#save({ companyId: this.id, resetSecret, verificationKey })
  }

  #save(kept: StoredCompany): void {
    this.#kept = kept
    try {
      this.#file.write(kept)
    } catch (error) {
      console.warn('[RemoteCommands] The company is remembered for this run only:', (error as Error).message)
    }
  }

  #read(): StoredCompany {
    try {
      return this.#file.read() ?? {}
    } catch (error) {
      console.warn('[RemoteCommands] The company of the last run is not known:', (error as Error).message)
      return {}
    }
  }
}
