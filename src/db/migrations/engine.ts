/** Runs the migrations that a database file has not had yet. */
import { createHash } from 'node:crypto'
import { Refusal } from '../../http/refusal.ts'
import type { Connection } from '../connection.ts'
import { ensureTable, hasTable, NOW } from '../schema.ts'
import { MIGRATIONS, type Migration } from './registry.ts'

/** A row of `schema_migrations`. */
export interface AppliedMigration {
  version: number
  name: string
  applied_at: string
  checksum: string | null
}

export interface MigrationStatus {
  /** The highest version recorded in the file, or 0. */
  currentVersion: number
  targetVersion: number
  isUpToDate: boolean
  appliedCount: number
  pendingCount: number
  applied: AppliedMigration[]
  pending: Pick<Migration, 'version' | 'name' | 'description'>[]
}

export interface MigrationRunResult {
  success: true
  message: string
  currentVersion: number
  /** The number of migrations applied in this run. */
  appliedCount: number
  /** The path of the safety copy made before the run, or null. */
  backupCreated: string | null
  /** Missing if nothing was pending. */
  previousVersion?: number
  appliedMigrations?: Pick<Migration, 'version' | 'name'>[]
}

type SafetyCopy = (reason: string) => { filePath: string }

let makeSafetyCopy: SafetyCopy = () => {
  throw new Error('no function for safety copies has been registered')
}

/** Called by the backup module, which this module must not import. */
export function setSafetyCopyFunction(copy: SafetyCopy): void {
  makeSafetyCopy = copy
}

/** The highest version recorded in a file, or 0. Does not write to the file. */
export function recordedVersion(file: Pick<Connection, 'get'>): number {
  if (!hasTable(file, 'schema_migrations')) return 0
  const sql = 'SELECT MAX(version) AS version FROM schema_migrations'
  return file.get<{ version: number | null }>(sql)?.version ?? 0
}

/** The refusal's code if the data was written by a later version of the program. */
export const OLDER_PROGRAM = 'PROGRAM_OLDER_THAN_DATA'

/**
 * Refuses data that a later version has written, because this version would not maintain the columns and
 * tables added since. Unknown lower versions are harmless: they were renamed or removed.
 */
export function assertNotNewer(file: Pick<Connection, 'get'>): void {
  if (recordedVersion(file) <= (MIGRATIONS.at(-1)?.version ?? 0)) return
  throw new Refusal(
    'هذا البرنامج أقدم من هذه البيانات: عمل عليها إصدار أحدث منه. يرجى إغلاقه وتشغيل الإصدار الأحدث. لم يتغير شيء في البيانات.',
    { status: 409, code: OLDER_PROGRAM },
  )
}

/** Whether migrations are pending. Does not write to the file. */
export const isBehind = (file: Connection): boolean =>
  !hasTable(file, 'schema_migrations') ||
  pendingAfter(file.all<AppliedMigration>('SELECT version FROM schema_migrations')).length > 0

function initMigrationTable(connection: Connection): void {
  ensureTable(connection, {
    name: 'schema_migrations',
    columns: `version INTEGER PRIMARY KEY,
      name TEXT NOT NULL,
      applied_at ${NOW},
      checksum TEXT`,
  })
}

function getAppliedMigrations(connection: Connection): AppliedMigration[] {
  initMigrationTable(connection)
  return connection.all('SELECT version, name, applied_at, checksum FROM schema_migrations ORDER BY version')
}

const highestOf = (applied: readonly AppliedMigration[]): number => applied.at(-1)?.version ?? 0

function getCurrentVersion(connection: Connection): number {
  return highestOf(getAppliedMigrations(connection))
}

function getMigrationStatus(connection: Connection): MigrationStatus {
  const applied = getAppliedMigrations(connection)
  const pending = pendingAfter(applied)
  return {
    currentVersion: highestOf(applied),
    targetVersion: MIGRATIONS.at(-1)?.version ?? 0,
    isUpToDate: pending.length === 0,
    appliedCount: applied.length,
    pendingCount: pending.length,
    applied,
    pending: pending.map(({ version, name, description }) => ({ version, name, description })),
  }
}

/** Includes lower versions that were never recorded, also if higher ones were. */
function pendingAfter(applied: readonly AppliedMigration[]): Migration[] {
  const recorded = new Set(applied.map(({ version }) => version))
  return MIGRATIONS.filter(({ version }) => !recorded.has(version))
}

/**
 * Applies all pending migrations in ascending order, each in its own transaction. If one fails, it is rolled
 * back and the run ends with an error. The next run continues with it.
 */
function runMigrations(
  connection: Connection,
  { autoBackup = false }: { autoBackup?: boolean } = { autoBackup: true },
): MigrationRunResult {
  const applied = getAppliedMigrations(connection)
  const pending = pendingAfter(applied)
  const previousVersion = highestOf(applied)
  if (pending.length === 0) {
    return {
      success: true,
      message: 'قاعدة البيانات محدثة بالكامل (لا توجد ترقيات معلقة).',
      currentVersion: previousVersion,
      appliedCount: 0,
      backupCreated: null,
    }
  }

  console.log(`[Migrations] Found ${pending.length} pending migrations. Current Version: ${previousVersion}`)
  const backupCreated = autoBackup ? copyFile() : null
  for (const migration of pending) apply(connection, migration)
  const currentVersion = getCurrentVersion(connection)
  return {
    success: true,
    message: `تم تطبيق ${pending.length} ترقية بنجاح على قاعدة البيانات. الإصدار الحالي: v${currentVersion}`,
    previousVersion,
    currentVersion,
    appliedCount: pending.length,
    appliedMigrations: pending.map(({ version, name }) => ({ version, name })),
    backupCreated,
  }
}

function copyFile(): string | null {
  try {
    const { filePath } = makeSafetyCopy('pre_migration')
    console.log('[Migrations] Automated pre-migration safety backup created at:', filePath)
    return filePath
  } catch (error) {
    console.warn('[Migrations] Warning: Could not create pre-migration backup:', (error as Error).message)
    return null
  }
}

function apply(connection: Connection, { version, name, up }: Migration): void {
  console.log(`[Migrations] Applying Migration v${version}: ${name}...`)
  let hasBegun = false
  try {
    connection.transaction(() => {
      hasBegun = true
      // Another process may have applied it while this one waited for the lock.
      if (connection.get('SELECT 1 FROM schema_migrations WHERE version = ?', version)) return
      up(connection)
      const checksum = createHash('sha256').update(`${version}:${name}`).digest('hex')
      const sql = 'INSERT INTO schema_migrations (version, name, checksum) VALUES (?, ?, ?)'
      connection.run(sql, version, name, checksum)
    })
  } catch (error) {
    if (!hasBegun) throw error
    const { message } = error as Error
    console.error(`[Migrations] Error during migration v${version}:`, message)
    throw new Error(`فشلت ترقية قاعدة البيانات عند المرحلة (${name}) وتم التراجع التلقائي: ${message}`, {
      cause: error,
    })
  }
  console.log(`[Migrations] Successfully applied v${version} (${name}).`)
}

export const migrationEngine = {
  initMigrationTable,
  getAppliedMigrations,
  getCurrentVersion,
  getMigrationStatus,
  runMigrations,
}
