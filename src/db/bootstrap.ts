/**
 * Creates and updates the schema of a database at every start. `baseSchema.ts` and `builtInTables.ts` define the
 * tables, `columnRepairs.ts` adds columns that the tables of old files lack, and the numbered migrations in
 * `migrations/` contain all later changes. The order of these steps matters: see `bringUpToDate`.
 */
import { Refusal } from '../http/refusal.ts'
import {
  copyRoleGrants,
  dropRepeatedGrants,
  fillCompanyAddresses,
  fillMoveDatesAndYears,
  fillUserNames,
} from './backfills.ts'
import { BASE_TABLES } from './baseSchema.ts'
import {
  BACK_OFFICE_TABLES,
  BUILT_IN_TABLES,
  INDEXES_AFTER_MIGRATIONS,
  LATER_INDEXES,
} from './builtInTables.ts'
import { repairColumns } from './columnRepairs.ts'
import type { Connection } from './connection.ts'
import {
  centralDb,
  closeDatabase,
  getActiveDbPath,
  getCentralDatabase,
  getDatabase,
  hasOwnPlatformFile,
} from './connections.ts'
import { initEtaTables } from './einvoiceTables.ts'
import { isDiskFull } from './files.ts'
import { assertNotNewer, isBehind, migrationEngine, OLDER_PROGRAM } from './migrations/engine.ts'
import { rebuildAfterOlderVersion } from './olderVersions.ts'
import { isOpenElsewhere } from './otherPrograms.ts'
import { ensureRolesAndPermissions } from './permissions.ts'
import { ensurePrimaryAdmin, markPrimaryAdmins } from './primaryAdmin.ts'
import { dropOutdatedIndexes, ensureIndexes, ensureTable } from './schema.ts'

/**
 * Brings the active database to the current schema, and the platform database too if that is a separate file.
 * Runs at every start and only does what is missing. Must be called outside a transaction, because each
 * migration has its own. If a file was written by a later version, it throws before anything is changed.
 */
export function initDatabase(): Connection {
  assertNotNewer(getDatabase())
  ignoreErrors(() => assertNotNewer(centralDb))
  if (isBehind(getDatabase())) assertNotInUse()
  const connection = getDatabase()
  bringUpToDate(connection, { autoBackup: true })
  if (hasOwnPlatformFile()) {
    warnOnError('[Database] Platform file not brought up to date:', () => bringUpToDate(getCentralDatabase()))
  }
  return connection
}

/** The refusal's code if migrations are pending while another program has the company's database open. */
const BOOKS_IN_USE = 'BOOKS_IN_USE'

/** The time that a server needs to shut down. */
const SHUTDOWN_TIMEOUT_MS = 8000

/**
 * An earlier version that is still running would not maintain the columns and tables that the migrations add,
 * and the books would be wrong from then on.
 */
function assertNotInUse(): void {
  closeDatabase()
  if (!isOpenElsewhere(getActiveDbPath(), SHUTDOWN_TIMEOUT_MS)) return
  throw new Refusal(
    'يحتاج هذا الإصدار إلى تحديث بيانات المنشأة، لكنها مفتوحة الآن في برنامج آخر، وربما كان إصداراً سابقاً. يرجى إغلاقه نهائياً ثم تشغيل هذا الإصدار من جديد. لم يتغير شيء في البيانات.',
    { status: 409, code: BOOKS_IN_USE },
  )
}

/**
 * Brings any database file to the current schema, for example a backup before a restore. `autoBackup` makes a
 * safety copy of the active file before the migrations, provided that a company has its books there.
 */
export function bringUpToDate(connection: Connection, { autoBackup = false } = {}): void {
  // This writes in any case. On a complete file nothing below does, and missing write permission would only show at the
  // first sign-in.
  connection.numberLog()
  connection.transaction(ensureSchema)
  warnOnError('[Database] Versioned migration warning:', () =>
    migrationEngine.runMigrations(connection, {
      autoBackup: autoBackup && connection.get('SELECT 1 FROM branches') !== undefined,
    }),
  )
  // Migrations create tables that need repaired columns, or to which such columns refer.
  connection.transaction(repairColumns)
  for (const indexes of INDEXES_AFTER_MIGRATIONS) ignoreErrors(() => ensureIndexes(connection, indexes))
  warnOnError('[Database] Work of an earlier version not taken over:', () =>
    rebuildAfterOlderVersion(connection),
  )
  warnOnError('[Database] Super Admin verification warning:', () => ensurePrimaryAdmin(connection))
  warnOnError('[Database] Roles and permissions verification note:', () =>
    ensureRolesAndPermissions(connection),
  )
}

function ensureSchema(connection: Connection): void {
  // Columns of existing tables come first, because indexes of the base schema may use them.
  repairColumns(connection)
  dropOutdatedIndexes(connection, [
    ...BASE_TABLES,
    ...BUILT_IN_TABLES,
    ...LATER_INDEXES,
    ...INDEXES_AFTER_MIGRATIONS,
  ])
  for (const table of BASE_TABLES) ensureTable(connection, table)
  repairColumns(connection)

  for (const table of BUILT_IN_TABLES) ignoreErrors(() => ensureTable(connection, table))
  warnOnError('[EInvoice] Warning initializing tables:', () => initEtaTables(connection))
  ignoreErrors(() => dropRepeatedGrants(connection))
  for (const indexes of LATER_INDEXES) ignoreErrors(() => ensureIndexes(connection, indexes))
  ignoreErrors(() => fillMoveDatesAndYears(connection))
  ignoreErrors(() => fillUserNames(connection))
  ignoreErrors(() => fillCompanyAddresses(connection))
  ignoreErrors(() => copyRoleGrants(connection))
  warnOnError('[Database] Delegated admin schema migration note:', () => {
    markPrimaryAdmins(connection)
    for (const table of BACK_OFFICE_TABLES) ensureTable(connection, table)
  })
}

/** Runs a step that old data can make impossible. A failed step is tried again at the next start. */
function ignoreErrors(step: () => void): void {
  try {
    step()
  } catch (error) {
    // SQLite has undone the failed statement, and the other steps do not depend on it.
    if ((error as Refusal).code === OLDER_PROGRAM || isDiskFull(error)) throw error
  }
}

/** A full disk ends the start, because this version cannot work with data that are only partly updated. */
function warnOnError(warning: string, step: () => void): void {
  try {
    step()
  } catch (error) {
    if (isDiskFull(error)) throw error
    console.warn(warning, (error as Error).message)
  }
}
