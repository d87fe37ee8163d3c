import { randomInt } from 'node:crypto'
import { db } from './connections.ts'

/**
 * Tells the company's database from the one before a restore, also when the server has been started again since. It stands in
 * the head of the file, so it stays when the data moves, and when the server works for another company meanwhile.
 */
export const databaseNumber = (): number =>
  db.get<{ application_id: number }>('PRAGMA application_id')?.application_id ?? 0

export function renumberDatabase(): void {
  db.exec(`PRAGMA application_id = ${randomInt(1, 2 ** 31)}`)
}
