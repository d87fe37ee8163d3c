import { createHash } from 'node:crypto'
import { globSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { appPaths } from '../db/paths.ts'

let version: string | undefined

/**
 * The version of the pages at the start of the server. It is a hash of all pages and entry scripts. Other
 * scripts are covered, because the entries refer to them by names with a content hash.
 */
export function pageVersion(): string {
  version ??= versionOf(appPaths().publicDir)
  return version
}

function versionOf(folder: string): string {
  const hash = createHash('sha256')
  for (const file of globSync(['*.html', 'js/*'], { cwd: folder }).toSorted())
    if (/\.(html|js|css)$/.test(file)) hash.update(readFileSync(join(folder, file)))
  return hash.digest('hex').slice(0, 16)
}
