import { randomInt } from 'node:crypto'
import { db } from './connections.ts'

/**
 * A random number in the header of the company's database file. Open pages notice by it that the database was
 * replaced, for example by a restore. Moving the file or restarting the server does not change it.
 */
export const databaseNumber = (): number =>
  db.get<{ application_id: number }>('PRAGMA application_id')?.application_id ?? 0

export function renumberDatabase(): void {
  db.exec(`PRAGMA application_id = ${randomInt(1, 2 ** 31)}`)
}
