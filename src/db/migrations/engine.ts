import { createHash } from 'node:crypto'
import { Refusal } from '../../http/refusal.ts'
import type { Connection } from '../connection.ts'
import { ensureTable, hasTable, NOW } from '../schema.ts'
import { MIGRATIONS, type Migration } from './registry.ts'

/** A migration as the file records it. */
export interface AppliedMigration {
  version: number
  name: string
  applied_at: string
  checksum: string | null
}

export interface MigrationStatus {
  /** The highest version that the file records; 0 when there is none. */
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
  /** How many this run has applied. */
  appliedCount: number
  /** Where the safety copy is that was made before; null when there is none. */
  backupCreated: string | null
  /** Only when there was something to apply. */
  previousVersion?: number
  appliedMigrations?: Pick<Migration, 'version' | 'name'>[]
}

type SafetyCopy = (reason: string) => { filePath: string }

let makeSafetyCopy: SafetyCopy = () => {
  throw new Error('nothing here makes safety copies')
}

/** Called by the room of backups, which stands above this one. */
export function useForSafetyCopies(copy: SafetyCopy): void {
  makeSafetyCopy = copy
}

/** The highest version that a file records, without writing to it; 0 when there is none. */
export function recordedVersion(file: Pick<Connection, 'get'>): number {
  if (!hasTable(file, 'schema_migrations')) return 0
  const sql = 'SELECT MAX(version) AS version FROM schema_migrations'
  return file.get<{ version: number | null }>(sql)?.version ?? 0
}

/** The code of the refusal to open data that a later version of the program has worked with. */
export const OLDER_PROGRAM = 'PROGRAM_OLDER_THAN_DATA'

/**
 * Refuses data that a later version has worked with: an older one would leave out what the books have needed since, and
 * nobody would notice. Lower versions that are not known here have been renamed or dropped, and do no harm.
 */
export function assertNotNewer(file: Pick<Connection, 'get'>): void {
  if (recordedVersion(file) <= (MIGRATIONS.at(-1)?.version ?? 0)) return
  throw new Refusal(
    'هذا البرنامج أقدم من هذه البيانات: عمل عليها إصدار أحدث منه. يرجى إغلاقه وتشغيل الإصدار الأحدث. لم يتغير شيء في البيانات.',
    { status: 409, code: OLDER_PROGRAM },
  )
}

/** Whether a file lacks migrations, as one does that has none at all. It is not written to. */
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

/** A lower version that was never recorded is pending too, however high the others are. */
function pendingAfter(applied: readonly AppliedMigration[]): Migration[] {
  const recorded = new Set(applied.map(({ version }) => version))
  return MIGRATIONS.filter(({ version }) => !recorded.has(version))
}

/**
 * Applies every migration that the file does not record yet, in order. The first that fails is undone and ends
 * the run with an error; those before it stay, and the next run begins with it.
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
      // Of two processes that start at once, both find it pending, and one has waited here for the other.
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
