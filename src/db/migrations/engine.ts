import { createHash } from 'node:crypto'
import type { Connection } from '../connection.ts'
import { ensureTable, NOW } from '../schema.ts'
import { MIGRATIONS, type Migration } from './registry.ts'

export interface MigrationRunResult {
  success: true
  message: string
  previousVersion: number
  /** The highest version that the file records; 0 when there is none. */
  currentVersion: number
  appliedCount: number
  appliedMigrations: Pick<Migration, 'version' | 'name'>[]
  /** The safety copy that was made before; none is made here. */
  backupCreated: null
}

/**
 * Applies every migration that the file does not record yet, in order. The first that fails is undone and ends
 * the run with an error; those before it stay, and the next run begins with it.
 */
function runMigrations(connection: Connection, _options: { autoBackup: false }): MigrationRunResult {
  ensureTable(connection, {
    name: 'schema_migrations',
    columns: `version INTEGER PRIMARY KEY,
      name TEXT NOT NULL,
      applied_at ${NOW},
      checksum TEXT`,
  })
  const rows = connection.all<{ version: number }>('SELECT version FROM schema_migrations')
  const recorded = new Set(rows.map(({ version }) => version))
  const pending = MIGRATIONS.filter(({ version }) => !recorded.has(version))
  const previousVersion = Math.max(0, ...recorded)
  if (pending.length > 0)
    console.log(
      `[Migrations] Found ${pending.length} pending migrations. Current Version: ${previousVersion}`,
    )

  for (const migration of pending) apply(connection, migration)

  const currentVersion = Math.max(previousVersion, ...pending.map(({ version }) => version))
  return {
    success: true,
    message:
      pending.length > 0
        ? `تم تطبيق ${pending.length} ترقية بنجاح على قاعدة البيانات. الإصدار الحالي: v${currentVersion}`
        : 'قاعدة البيانات محدثة بالكامل (لا توجد ترقيات معلقة).',
    previousVersion,
    currentVersion,
    appliedCount: pending.length,
    appliedMigrations: pending.map(({ version, name }) => ({ version, name })),
    backupCreated: null,
  }
}

function apply(connection: Connection, { version, name, up }: Migration): void {
  console.log(`[Migrations] Applying Migration v${version}: ${name}...`)
  try {
    connection.transaction(() => {
      up(connection)
      connection.run(
        'INSERT INTO schema_migrations (version, name, checksum) VALUES (?, ?, ?)',
        version,
        name,
        createHash('sha256').update(`${version}:${name}`).digest('hex'),
      )
    })
  } catch (error) {
    const { message } = error as Error
    console.error(`[Migrations] Error during migration v${version}:`, message)
    throw new Error(`فشلت ترقية قاعدة البيانات عند المرحلة (${name}) وتم التراجع التلقائي: ${message}`, {
      cause: error,
    })
  }
  console.log(`[Migrations] Successfully applied v${version} (${name}).`)
}

export const migrationEngine = { runMigrations }
