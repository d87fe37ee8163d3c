import type { Migration } from './registry.ts'

/** A migration that also names itself in the log when it fails. */
export function reported(migration: Migration): Migration {
  return {
    ...migration,
    up(connection) {
      try {
        migration.up(connection)
      } catch (error) {
        console.error(`Error applying migration ${migration.name}:`, (error as Error).message)
        throw error
      }
    },
  }
}
