import { copyFileSync } from 'node:fs'
import { beforeEach } from 'node:test'
import { closeDatabase, DEFAULT_DB_PATH } from '../src/db/connections.ts'

/** Each test of the file begins with what there is now, not with all that the ones before it have written. */
export function beginEachAnew(): void {
  const beginning = `${DEFAULT_DB_PATH}.beginning`
  closeDatabase()
  copyFileSync(DEFAULT_DB_PATH, beginning)
  beforeEach(() => {
    closeDatabase()
    copyFileSync(beginning, DEFAULT_DB_PATH)
  })
}
