import fs, { copyFileSync, mkdirSync } from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { dirname, join } from 'node:path'
import type { TestContext } from 'node:test'
import { closeDatabase, DEFAULT_DB_PATH, db } from '../src/db/connections.ts'
import { appPaths } from '../src/db/paths.ts'

/** Moves the company's data into a file of its own. The platform file keeps its copy. */
export function separateFiles(): void {
  const companyFile = join(appPaths().home, 'company', 'qorvelium.db')
  mkdirSync(dirname(companyFile), { recursive: true })
  closeDatabase()
  copyFileSync(DEFAULT_DB_PATH, companyFile)
  db.switchPath(companyFile)
}

/** Replaces functions of `node:fs` in all modules until the test is over. */
export function replaceFs(test: TestContext, changes: Partial<Record<keyof typeof fs, unknown>>): void {
  const originals = Object.fromEntries(
    Object.keys(changes).map((name) => [name, fs[name as keyof typeof fs]]),
  )
  const use = (functions: object) => {
    Object.assign(fs, functions)
    syncBuiltinESMExports()
  }
  use(changes)
  test.after(() => use(originals))
}
