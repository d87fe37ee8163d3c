import { copyFileSync } from 'node:fs'
import { beforeEach } from 'node:test'
import { closeDatabase, DEFAULT_DB_PATH } from '../src/db/connections.ts'

/** Restores the database to its present state before each test of the file. */
export function restoreDatabaseBeforeEach(): void {
  const beginning = `${DEFAULT_DB_PATH}.beginning`
  closeDatabase()
  copyFileSync(DEFAULT_DB_PATH, beginning)
  beforeEach(() => {
    closeDatabase()
    copyFileSync(beginning, DEFAULT_DB_PATH)
  })
}
