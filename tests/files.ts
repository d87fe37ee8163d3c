import { copyFileSync, mkdirSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { closeDatabase, DEFAULT_DB_PATH, db } from '../src/db/connections.ts'
import { appPaths } from '../src/db/paths.ts'

/** Moves the company's data into a file of its own; the platform file keeps its copies. */
export function separateFiles(): void {
  const companyFile = join(appPaths().home, 'company', 'qorvelium.db')
  mkdirSync(dirname(companyFile), { recursive: true })
  closeDatabase()
  copyFileSync(DEFAULT_DB_PATH, companyFile)
  db.switchPath(companyFile)
}
