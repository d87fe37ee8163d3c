import { existsSync, mkdirSync } from 'node:fs'
import { basename, join } from 'node:path'
import { bringUpToDate } from '../db/bootstrap.ts'
import { Connection } from '../db/connection.ts'
import { flushFile, writeInParts } from '../db/files.ts'
import { migrationEngine } from '../db/migrations/engine.ts'
import { Refusal } from '../http/refusal.ts'
import { assertSound, checkDatabase, schemaVersionOf, type ValidBackup } from './contents.ts'
import { decoded, encodedText } from './document.ts'
import { type OpenedBackup, openBackup } from './opening.ts'
import { makeStagingFolder, removeIfPossible } from './places.ts'
import { enter } from './stages.ts'
import { whyUnusable } from './validate.ts'

/** A backup whose files lie beside the live ones, ready to take their places. */
export interface StagedBackup {
  /** The file that it is to replace. */
  live: string
  folder: string
  database: string
  attachments: string
  /** What was in it, before it was brought up to date. */
  contents: ValidBackup
}

/** All of a restore that can be done while others go on working: the backup is opened, checked and brought up to date. */
export function stageBackup(file: string, password: string, live: string): StagedBackup {
  if (!existsSync(live)) throw new Refusal('ملف قاعدة البيانات الحالية غير موجود.', { status: 500 })
  const folder = makeStagingFolder(live)
  const staged = { folder, database: join(folder, 'qorvelium.db'), attachments: join(folder, 'attachments') }
  try {
    const received = join(folder, 'received.db')
    const { metadata, attachments } = openBackup(file, password, live, received)
    const contents = checkDatabase(received, basename(file), metadata)
    prepare(received, live)
    takeRows(received, staged.database)
    unpackAttachments(file, attachments, staged.attachments)
    return { live, ...staged, contents }
  } catch (error) {
    removeIfPossible(folder)
    throw new Refusal(`تعذر استعادة النسخة الاحتياطية: ${whyUnusable(error)}`, { status: 500 })
  }
}

/** The server is then away for a moment only. A backup knows sessions that have been ended since, so it brings none. */
function prepare(file: string, live: string): void {
  enter('upgrade')
  const database = new Connection(file, ['journal_mode = WAL', 'foreign_keys = ON'])
  try {
    bringUpToDate(database)
    assertUpToDate(database, live)
    database.run('DELETE FROM sessions')
    assertSound(database)
    database.checkpoint()
  } finally {
    database.close()
  }
  flushFile(file)
}

/** A backup brings its rows. How they are kept is the business of this program, whatever somebody has defined in that file. */
function takeRows(file: string, own: string): void {
  const database = new Connection(own, ['journal_mode = WAL'])
  try {
    bringUpToDate(database)
    database.run('ATTACH ? AS backup', file)
    const tables = database.all<{ name: string }>(
      `SELECT name FROM main.sqlite_schema WHERE type = 'table' AND name NOT LIKE 'sqlite_%'`,
    )
    database.transaction(() => {
      for (const { name } of tables) {
        const columns = database
          .all<{ name: string }>(
            `SELECT own.name FROM pragma_table_info(?, 'main') own JOIN pragma_table_info(?, 'backup') USING (name)`,
            ...[name, name],
          )
          .map((column) => `"${column.name}"`)
        database.run(`DELETE FROM main."${name}"`)
        if (columns.length > 0)
          database.run(
            `INSERT INTO main."${name}" (rowid, ${columns}) SELECT rowid, ${columns} FROM backup."${name}"`,
          )
      }
    })
    database.exec('DETACH backup')
    assertSound(database)
    database.checkpoint()
  } finally {
    database.close()
  }
  flushFile(own)
}

/**
 * A step that fails is only noted, since a server has to start with the data that it has. A backup on which one fails
 * would leave a server that nobody can sign in to.
 */
function assertUpToDate(database: Connection, live: string): void {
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
    // A name with folders in it could lead anywhere.
    const name = path.split(/[\\/]/).at(-1) ?? ''
    try {
      writeInParts(join(folder, name), decoded(file, encodedText(content) ?? ''))
    } catch (error) {
      console.warn(`[BackupManager] Attachment "${name}" not restored:`, (error as Error).message)
    }
  }
}
