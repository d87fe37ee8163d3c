import assert from 'node:assert/strict'
import { join } from 'node:path'
import { afterEach, describe, it } from 'node:test'
import { CENTRAL_DB_PATH, closeCentralDatabase, getCentralDb, platformInquiriesDb } from './central.ts'
import { Connection } from './connection.ts'
import { appPaths } from './paths.ts'

const columns = (table: string) =>
  platformInquiriesDb
    .all<{ name: string }>('SELECT name FROM pragma_table_info(?)', table)
    .map(({ name }) => name)

describe('the central database', () => {
  afterEach(closeCentralDatabase)

  it('is created on first use, and a locked one is opened by the next query', () => {
    assert.equal(CENTRAL_DB_PATH, join(appPaths().dataDir, 'qorvelium_central.db'))
    const other = new Connection(CENTRAL_DB_PATH, ['journal_mode = WAL'])
    other.transaction(() => assert.throws(() => platformInquiriesDb.get('SELECT 1'), { code: 'SQLITE_BUSY' }))
    other.close()

    const tables = platformInquiriesDb.all("SELECT name FROM sqlite_schema WHERE type = 'table' ORDER BY 1")
    assert.deepEqual(
      tables.map(({ name }) => name),
      [
        'central_audit_logs',
        'company_deletion_tombstones',
        'customer_inquiries',
        'device_wipe_tombstones',
        'inquiry_rate_limits',
        'pending_local_wipes',
      ],
    )
    assert.equal(getCentralDb(), getCentralDb())
  })

  it('of an earlier version gets missing columns and keeps its rows', () => {
    closeCentralDatabase()
    const old = new Connection(CENTRAL_DB_PATH, [])
    old.exec(`DROP TABLE central_audit_logs; DROP TABLE customer_inquiries;
      CREATE TABLE central_audit_logs (id TEXT PRIMARY KEY, user_id TEXT, user_name TEXT, action TEXT, module TEXT,
        entity_type TEXT, entity_id TEXT, old_values TEXT, new_values TEXT, created_at TEXT);
      CREATE TABLE customer_inquiries (id TEXT PRIMARY KEY, status TEXT, category TEXT, created_at TEXT);
      INSERT INTO customer_inquiries (id) VALUES ('kept');
      ALTER TABLE device_wipe_tombstones DROP COLUMN signed_wipe_command;`)
    old.close()

    platformInquiriesDb.run("UPDATE customer_inquiries SET promo_code = 'X', updated_by = 'u'")
    assert.equal(platformInquiriesDb.get('SELECT * FROM customer_inquiries')?.id, 'kept')
    assert.deepEqual(columns('central_audit_logs').slice(-6), [
      'company_id',
      'ip_address',
      'user_agent',
      'actor_timezone',
      'status',
      'details',
    ])
    assert.ok(columns('device_wipe_tombstones').includes('signed_wipe_command'))
  })
})
