import type { Connection } from '../connection.ts'

export interface Migration {
  version: number
  /** Recorded in the file and part of the checksum: never change the name of a migration that has been delivered. */
  name: string
  description?: string
  /** Runs in a transaction of its own and fails by raising an error. */
  up(connection: Connection): void
}

/** The steps that take a file from one version to the next, in ascending order. */
export const MIGRATIONS: readonly Migration[] = []
