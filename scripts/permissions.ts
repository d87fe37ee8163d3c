/**
 * Writes permissionsData.json, from which databases get their permissions and system roles, with one row per
 * line.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { permissionsData } from '../src/db/permissionCatalogue.ts'

const lists = Object.entries(permissionsData()).map(
  ([name, rows]) => `"${name}": [\n${rows.map((row: object) => JSON.stringify(row)).join(',\n')}\n]`,
)
writeFileSync(join(import.meta.dirname, '../src/db/permissionsData.json'), `{\n${lists.join(',\n')}\n}\n`)
