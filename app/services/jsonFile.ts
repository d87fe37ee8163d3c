import { existsSync, mkdirSync, readFileSync, rmSync } from 'node:fs'
import { dirname } from 'node:path'
import { retryWhileLocked, writeFileAtomic } from '../../src/db/files.ts'

/** A JSON file with one record of the program's settings. Only this user can read it. */
export class JsonFile<T extends object> {
  readonly path: string

  constructor(path: string) {
    this.path = path
  }

  /** Undefined if the file does not exist. Throws if it cannot be read. */
  read(): Partial<T> | undefined {
    if (!existsSync(this.path)) return undefined
    const record: unknown = JSON.parse(retryWhileLocked(() => readFileSync(this.path, 'utf8')))
    return record && typeof record === 'object' ? record : {}
  }

  write(record: T): void {
    mkdirSync(dirname(this.path), { recursive: true })
    writeFileAtomic(this.path, JSON.stringify(record, null, 2), 0o600)
  }

  remove(): void {
    retryWhileLocked(() => rmSync(this.path, { force: true }))
  }
}
