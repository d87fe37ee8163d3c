import { Refusal } from '../http/refusal.ts'
import { copyRoleGrants, dropRepeatedGrants, fillUserNames, placeStockMoves } from './backfills.ts'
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
import { assertNotNewer, isBehind, migrationEngine, OLDER_PROGRAM } from './migrations/engine.ts'
import { takeOverOlderWork } from './olderWork.ts'
import { isOpenElsewhere } from './otherPrograms.ts'
import { ensureRolesAndPermissions } from './permissions.ts'
import { ensurePrimaryAdmin, markPrimaryAdmins } from './primaryAdmin.ts'
import { ensureIndexes, ensureTable } from './schema.ts'

/**
 * Brings the database to its current state, whatever its age: the active file, whose connection it gives back,
 * and the platform file where that is another one. It runs at every start and does only what is missing. Call
 * it outside a transaction, since each migration has its own. Files of a later version are refused, and none is changed.
 */
export function initDatabase(): Connection {
  assertNotNewer(getDatabase())
  ifPossible(() => assertNotNewer(centralDb))
  if (isBehind(getDatabase())) assertAlone()
  const connection = getDatabase()
  bringUpToDate(connection, { autoBackup: true })
  if (hasOwnPlatformFile()) {
    orWarn('[Database] Platform file not brought up to date:', () => bringUpToDate(getCentralDatabase()))
  }
  return connection
}

/** The code of the refusal to change books that another program works with. */
export const BOOKS_IN_USE = 'BOOKS_IN_USE'

/** As long as a server takes to end. */
const ENDING_MS = 8000

/** An earlier version that went on working would leave out what the changed books need, and they would stay wrong. */
function assertAlone(): void {
  closeDatabase()
  if (!isOpenElsewhere(getActiveDbPath(), ENDING_MS)) return
  throw new Refusal(
    'يحتاج هذا الإصدار إلى تحديث بيانات المنشأة، لكنها مفتوحة الآن في برنامج آخر، وربما كان إصداراً سابقاً. يرجى إغلاقه نهائياً ثم تشغيل هذا الإصدار من جديد. لم يتغير شيء في البيانات.',
    { status: 409, code: BOOKS_IN_USE },
  )
}

/**
 * The same for any file, such as a backup that is about to take the place of the active one. A safety copy is one of the
 * active file, and of use where a company has its books there.
 */
export function bringUpToDate(connection: Connection, { autoBackup = false } = {}): void {
  // Nothing below writes to a complete file, so one that is write-protected would only fail at the first sign-in.
  const version = connection.get<{ user_version: number }>('PRAGMA user_version')?.user_version ?? 0
  connection.exec(`PRAGMA user_version = ${version}`)
  connection.transaction(ensureSchema)
  orWarn('[Database] Versioned migration warning:', () =>
    migrationEngine.runMigrations(connection, {
      autoBackup: autoBackup && connection.get('SELECT 1 FROM branches') !== undefined,
    }),
  )
  // The migrations may have made tables that lack repaired columns, or that such a column refers to.
  connection.transaction(repairColumns)
  for (const indexes of INDEXES_AFTER_MIGRATIONS) ifPossible(() => ensureIndexes(connection, indexes))
  orWarn('[Database] Work of an earlier version not taken over:', () => takeOverOlderWork(connection))
  orWarn('[Database] Super Admin verification warning:', () => ensurePrimaryAdmin(connection))
  orWarn('[Database] Roles and permissions verification note:', () => ensureRolesAndPermissions(connection))
}

function ensureSchema(connection: Connection): void {
  // Tables of old files get their columns first, since indexes of the base schema may name them.
  repairColumns(connection)
  for (const table of BASE_TABLES) ensureTable(connection, table)
  repairColumns(connection)

  for (const table of BUILT_IN_TABLES) ifPossible(() => ensureTable(connection, table))
  orWarn('[EInvoice] Warning initializing tables:', () => initEtaTables(connection))
  ifPossible(() => dropRepeatedGrants(connection))
  for (const indexes of LATER_INDEXES) ifPossible(() => ensureIndexes(connection, indexes))
  ifPossible(() => placeStockMoves(connection))
  ifPossible(() => fillUserNames(connection))
  ifPossible(() => copyRoleGrants(connection))
  orWarn('[Database] Delegated admin schema migration note:', () => {
    markPrimaryAdmins(connection)
    for (const table of BACK_OFFICE_TABLES) ensureTable(connection, table)
  })
}

/** A step that old data may stand in the way of; what it would have done is tried again at the next start. */
function ifPossible(step: () => void): void {
  try {
    step()
  } catch (error) {
    // The engine has undone the failing statement; the other steps do not depend on it.
    if ((error as Refusal).code === OLDER_PROGRAM) throw error
  }
}

function orWarn(warning: string, step: () => void): void {
  try {
    step()
  } catch (error) {
    console.warn(warning, (error as Error).message)
  }
}
