/**
 * The first part of a restore: prepares the files of a backup. `restore.ts` then exchanges the live files for
 * them.
 */
import { existsSync, mkdirSync, statSync } from 'node:fs'
import { basename, join } from 'node:path'
import { bringUpToDate } from '../db/bootstrap.ts'
import { PROCESSED_COMMANDS } from '../db/builtInTables.ts'
import { Connection } from '../db/connection.ts'
import { flushFile, writeInParts } from '../db/files.ts'
import { migrationEngine } from '../db/migrations/engine.ts'
import { ensureTable } from '../db/schema.ts'
import { Refusal } from '../http/refusal.ts'
import {
  assertHasCompany,
  assertSound,
  checkDatabase,
  schemaVersionOf,
  UNTRUSTED_FILE_PRAGMAS,
  type ValidBackup,
} from './contents.ts'
import { decoded, encodedText } from './document.ts'
import { assertRoom, type OpenedBackup, openBackup } from './opening.ts'
import { makeStagingFolder, removeIfPossible, stagedFiles } from './places.ts'
import { enterStage } from './stages.ts'
import { whyUnusable } from './validate.ts'

/** A backup that is unpacked beside the live files and ready to replace them. */
export interface PreparedRestore {
  /** The database file that is to be replaced. */
  live: string
  folder: string
  database: string
  attachments: string
  /** Describes the backup before it was upgraded. */
  contents: ValidBackup
}

/**
 * Does the part of a restore that does not block other requests: opens, checks and upgrades the backup, then
 * copies its rows into a new database.
 */
export function prepareRestore(file: string, password: string, live: string): PreparedRestore {
  if (!existsSync(live)) throw new Refusal('ملف قاعدة البيانات الحالية غير موجود.', { status: 500 })
  const folder = makeStagingFolder(live)
  const prepared = { folder, ...stagedFiles(folder) }
  try {
    const received = join(folder, 'received.db')
    const { metadata, attachments } = openBackup(file, password, live, received)
    const contents = assertHasCompany(checkDatabase(received, basename(file), metadata))
    upgradeBackup(received, live)
    copyRows(received, prepared.database)
    unpackAttachments(file, attachments, prepared.attachments)
    return { live, ...prepared, contents }
  } catch (error) {
    removeIfPossible(folder)
    throw new Refusal(`تعذر استعادة النسخة الاحتياطية: ${whyUnusable(error)}`, { status: 500 })
  }
}

/**
 * Upgrades the backup before the exchange of the files, so that the server is unavailable for a moment only.
 */
function upgradeBackup(file: string, live: string): void {
  enterStage('upgrade')
  const database = new Connection(file, [...UNTRUSTED_FILE_PRAGMAS, 'synchronous = OFF', 'foreign_keys = ON'])
  try {
    bringUpToDate(database)
    assertUpgraded(database, live)
    // The backup contains sessions that may have ended since.
    database.run('DELETE FROM sessions')
  } finally {
    database.close()
  }
}

/**
 * Copies the rows of a backup into a database that this program has created. Definitions in the backup, such
 * as the default of a column, are not copied, because they may have been manipulated. Nor are tables that the
 * new database lacks, so a table that `bringUpToDate` does not create has to be created here.
 */
function copyRows(backup: string, target: string): void {
  const bytes = statSync(backup).size
  assertRoom(target, bytes)
  enterStage('copy', target, bytes)
  const database = new Connection(target, [
    'journal_mode = MEMORY',
    'synchronous = OFF',
    'foreign_keys = OFF',
  ])
  try {
    database.commitTogether(() => bringUpToDate(database))
    ensureTable(database, PROCESSED_COMMANDS)
    database.run('ATTACH ? AS backup', backup)
    database.transaction(() => withoutIndexes(database, () => copyTables(database)))
    database.exec('DETACH backup')
    assertSound(database)
    // Queries would be slow with a new database until SQLite has statistics about its tables.
    database.analyzeTables()
  } finally {
    database.close()
  }
  flushFile(target)
}

function copyTables(database: Connection): void {
  const tables = database.all<{ name: string }>(
    "SELECT name FROM main.sqlite_schema WHERE type = 'table' AND name NOT LIKE 'sqlite_%'",
  )
  for (const { name } of tables) {
    const shared = database.all<{ column: string }>(
      `SELECT own.name AS column FROM pragma_table_info(?, 'main') own
       JOIN pragma_table_info(?, 'backup') theirs ON theirs.name = own.name COLLATE NOCASE`,
      name,
      name,
    )
    // The rowid is copied too, because some lists are sorted by it.
    const columns = ['rowid', ...shared.map(({ column }) => `"${column}"`)].join(', ')
    database.run(`DELETE FROM main."${name}"`)
    if (shared.length > 0)
      database.run(`INSERT INTO main."${name}" (${columns}) SELECT ${columns} FROM backup."${name}"`)
  }
}

/**
 * Drops the indexes while `work` adds rows and creates them afterwards, which is faster. An index that the
 * data violates is left out, as at any start.
 */
function withoutIndexes(database: Connection, work: () => void): void {
  const indexes = database.all<{ name: string; sql: string }>(
    "SELECT name, sql FROM main.sqlite_schema WHERE type = 'index' AND sql IS NOT NULL",
  )
  for (const { name } of indexes) database.exec(`DROP INDEX main."${name}"`)
  work()
  for (const { name, sql } of indexes)
    try {
      database.savepoint(() => database.exec(sql))
    } catch (error) {
      console.warn(`[BackupManager] Index "${name}" not created:`, (error as Error).message)
    }
}

/**
 * Refuses a backup that could not be upgraded. Failed migrations are only logged, because a server has to
 * start with the data that it has; but after restoring such a backup no user could sign in.
 */
function assertUpgraded(database: Connection, live: string): void {
  const present = new Connection(live, [])
  try {
    const { currentVersion, targetVersion } = migrationEngine.getMigrationStatus(database)
    if (currentVersion < Math.min(targetVersion, schemaVersionOf(present)))
      throw new Refusal('لا يمكن ترقية بيانات هذه النسخة إلى الإصدار الحالي من البرنامج.')
  } finally {
    present.close()
  }
}

function unpackAttachments(file: string, attachments: OpenedBackup['attachments'], folder: string): void {
  mkdirSync(folder)
  for (const [path, content] of Object.entries(attachments)) {
    // A name with folders in it could lead to any place.
    const name = path.split(/[\\/]/).at(-1) ?? ''
    try {
      writeInParts(join(folder, name), decoded(file, encodedText(content) ?? ''))
      flushFile(join(folder, name))
    } catch (error) {
      console.warn(`[BackupManager] Attachment "${name}" not restored:`, (error as Error).message)
    }
  }
}
