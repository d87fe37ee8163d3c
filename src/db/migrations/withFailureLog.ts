import type { Migration } from './registry.ts'

/** Wraps a migration so that a failure is logged with its name. */
export function withFailureLog(migration: Migration): Migration {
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
