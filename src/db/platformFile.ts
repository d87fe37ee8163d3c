import { existsSync } from 'node:fs'
import { type AnyRow, Connection } from './connection.ts'
import { appPaths } from './paths.ts'

/**
 * Reads rows of the program's own file before it is known which databases to open. Returns none if the file is missing or
 * damaged.
 */
export function readPlatformFile<Row = AnyRow>(sql: string): Row[] {
  const { platformDb } = appPaths()
  if (!existsSync(platformDb)) return []
  let file: Connection | undefined
  try {
    file = new Connection(platformDb, [])
    return file.all<Row>(sql)
  } catch {
    return []
  } finally {
    file?.close()
  }
}
