import assert from 'node:assert/strict'
import fs, { mkdirSync, utimesSync, writeFileSync } from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { dirname, join } from 'node:path'
import { describe, it } from 'node:test'
import { db } from './connections.ts'
import { getDatabaseFileInfo, getPlatformDatabaseMetrics } from './databaseMetrics.ts'
import { dataConfigService } from './dataLocation.ts'
import { appPaths } from './paths.ts'
import { getStorageDetails } from './storageReport.ts'

const { home, dataDir } = appPaths()
const MB = 1024 ** 2
const open = { path: db.getActivePath(), integrityStatus: 'ok' }

/** Writes a file with this modification date, in days since 1970. */
function write(file: string, content: string | Buffer = '', day = 20_000): void {
  mkdirSync(dirname(file), { recursive: true })
  writeFileSync(file, content)
  utimesSync(file, day * 86400, day * 86400)
}

describe('the storage report', () => {
  it('describes the open database and its disk', () => {
    write(join(dataDir, 'attachments', 'a', 'b.pdf'))
    const { database, diskSpace, subdirectories, ...report } = getStorageDetails(open)
    assert.deepEqual(
      [database.path, database.exists, database.integrityStatus, database.sizeBytes > 0],
      [db.getActivePath(), true, 'ok', true],
    )
    assert.ok(diskSpace && diskSpace.usedBytes + diskSpace.freeBytes === diskSpace.totalBytes)
    assert.deepEqual(subdirectories.attachments, {
      path: join(dataDir, 'attachments'),
      exists: true,
      filesCount: 1,
    })
    assert.deepEqual([report.dataPath, report.isConfigured, report.lastMigration], [dataDir, false, null])
  })

  it('lists the latest backups of the data folder and of the folder beside the database, each once', () => {
    for (let day = 1; day <= 60; day++) write(join(dataDir, 'backups', `${day}.bak`), '', day)
    write(join(dataDir, 'backups', 'whole', 'a.qvlt'), Buffer.alloc(MB * 1.5))
    write(join(dataDir, 'backups', 'whole', 'notes.txt'))
    for (const other of ['x.db', 'x.zip', 'empty/x.txt']) write(join(dataDir, 'backups', other))

    const elsewhere = join(home, 'elsewhere')
    write(join(elsewhere, 'database', 'backups', 'beside.qvlt'), '', 20_001)
    db.switchPath(join(elsewhere, 'database', 'qorvelium.db'))
    dataConfigService.config.dataPath = elsewhere
    const { totalBackups, lastBackup, backupsList } = getStorageDetails({
      ...open,
      path: db.getActivePath(),
    }).backup
    assert.deepEqual([totalBackups, backupsList.length, backupsList[0]], [62, 50, lastBackup])
    assert.deepEqual(
      backupsList.slice(0, 3).map(({ fileName, sizeFormatted }) => `${fileName} ${sizeFormatted}`),
      ['beside.qvlt 0.00 MB', 'whole 1.50 MB', '60.bak 0.00 MB'],
    )
    db.switchPath(db.DEFAULT_DB_PATH)
  })

  it('sorts backups by the time at which they were made, not by that of the file', () => {
    const folder = join(home, 'moved', 'database', 'backups')
    const packed = (day: string) =>
      JSON.stringify(
        { format: 'x', timestamp: `${day}T10:00:00.000Z`, name: '"timestamp": "2026-01-01"' },
        null,
        2,
      )
    write(join(folder, 'z-old.qvlt'), packed('2025-03-01'), 20_300)
    write(join(folder, 'a-new.qvlt'), packed('2025-03-11'), 20_100)
    // Neither contains a credible time.
    write(join(folder, 'clock.qvlt'), packed('2999-01-01'), 20_155)
    write(join(folder, 'raw.bak'), 'SQLite format 3', 20_154)
    const { backupsList } = getStorageDetails({ ...open, path: join(folder, '..', 'x.db') }).backup
    assert.deepEqual(
      backupsList
        .filter(({ filePath }) => filePath.startsWith(folder))
        .map(({ fileName, createdAt }) => `${fileName} ${createdAt.slice(0, 10)}`),
      ['a-new.qvlt 2025-03-11', 'clock.qvlt 2025-03-08', 'raw.bak 2025-03-07', 'z-old.qvlt 2025-03-01'],
    )
  })

  it('works without a data folder and without a database', () => {
    process.env.QORVELIUM_DATA_DIR = join(home, 'unplugged')
    const { diskSpace, subdirectories } = getStorageDetails()
    assert.deepEqual([diskSpace, subdirectories.logs.exists], [null, false])
    delete process.env.QORVELIUM_DATA_DIR
  })

  it('skips unreadable folders', (test) => {
    const { mock } = test.mock.method(fs, 'readdirSync', () => {
      throw new Error('EACCES')
    })
    syncBuiltinESMExports()
    assert.equal(getStorageDetails().backup.totalBackups, 0)
    mock.restore()
    syncBuiltinESMExports()
  })
})

describe('the size of the databases', () => {
  it('includes the write-ahead log, and is zero for a missing file', () => {
    const file = join(home, 'size.db')
    write(file, Buffer.alloc(3 * MB))
    write(`${file}-wal`, Buffer.alloc(MB))
    const { name, exists, baseMb, walMb, shmMb, formattedTotal, displayArabic } = getDatabaseFileInfo(file)
    assert.deepEqual([name, exists, baseMb, walMb, shmMb], ['size.db', true, 3, 1, 0])
    assert.deepEqual([formattedTotal, displayArabic], ['4.00 MB', '4.00 ميجابايت'])

    const { primary, central, total, totalStorageGb } = getPlatformDatabaseMetrics()
    assert.deepEqual([central.exists, central.totalBytes], [false, 0])
    assert.deepEqual([total.totalBytes, total.formattedTotal], [primary.totalBytes, primary.formattedTotal])
    assert.equal(totalStorageGb, (total.totalMb / 1024).toFixed(3))
  })
})
