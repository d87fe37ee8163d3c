/**
 * The platform's central database. It collects records from all installations, such as inquiries and
 * deletions, but no company's books. Despite its name, `centralDb` of `connections.ts` is another file: the
 * platform database of this installation. No transaction covers both.
 */
import { join } from 'node:path'
import { Connection } from './connection.ts'
import { DEFAULT_DB_DIR, makeDb } from './connections.ts'
import { DELETION_TABLES } from './migrations/056_company_deletion_tombstones_and_audit_separation.ts'
import { PENDING_WIPES } from './migrations/057_signed_local_wipe_queue_and_commands.ts'
import { type Columns, ensureColumns, ensureTable, NOW, type Table } from './schema.ts'

export const CENTRAL_DB_PATH =
  process.env.QORVELIUM_CENTRAL_DB_PATH || join(DEFAULT_DB_DIR, 'qorvelium_central.db')

/**
 * Queries fail at once if the file is locked, because it only holds copies and notes, for which
 * no request should wait.
 */
const PRAGMAS = ['busy_timeout = 0', 'journal_mode = WAL', 'foreign_keys = ON', 'synchronous = NORMAL']

const TABLES: readonly Table[] = [
  {
    name: 'customer_inquiries',
    columns: `id TEXT PRIMARY KEY,
      full_name TEXT NOT NULL,
      email TEXT NOT NULL,
      phone TEXT,
      company_name TEXT,
      category TEXT NOT NULL DEFAULT 'SALES',
      subject TEXT NOT NULL,
      message TEXT NOT NULL,
      promo_code TEXT,
      status TEXT NOT NULL DEFAULT 'NEW',
      ip_address TEXT,
      user_agent TEXT,
      admin_notes TEXT,
      assigned_to TEXT,
      updated_by TEXT,
      replied_at TEXT,
      closed_at TEXT,
      created_at ${NOW},
      updated_at ${NOW}`,
    indexes: [
      'idx_inquiries_status (status)',
      'idx_inquiries_created_at (created_at)',
      'idx_inquiries_category (category)',
      'idx_inquiries_promo_code (promo_code)',
    ],
  },
  {
    name: 'inquiry_rate_limits',
    columns: `id TEXT PRIMARY KEY, ip_address TEXT NOT NULL, submitted_at ${NOW}`,
    indexes: ['idx_inquiry_rate_limits_ip_time (ip_address, submitted_at)'],
  },
  {
    name: 'central_audit_logs',
    columns: `id TEXT PRIMARY KEY,
      company_id TEXT,
      user_id TEXT,
      user_name TEXT,
      action TEXT NOT NULL,
      module TEXT NOT NULL,
      entity_type TEXT NOT NULL,
      entity_id TEXT,
      old_values TEXT,
      new_values TEXT,
      ip_address TEXT,
      user_agent TEXT,
      actor_timezone TEXT,
      status TEXT,
      details TEXT,
      created_at ${NOW}`,
    indexes: ['idx_central_audit_logs_action (action, created_at)'],
  },
  ...[...DELETION_TABLES, PENDING_WIPES].map((table) => ({
    ...table,
    indexes: table.indexes?.map((index) => index.replace('idx_', 'idx_central_')),
  })),
]

/** Columns that were added after their table was first released. */
const LATER_COLUMNS: Readonly<Record<string, Columns>> = {
  customer_inquiries: { updated_by: 'TEXT', promo_code: 'TEXT' },
  central_audit_logs: {
    company_id: 'TEXT',
    ip_address: 'TEXT',
    user_agent: 'TEXT',
    actor_timezone: 'TEXT',
    status: 'TEXT',
    details: 'TEXT',
  },
  company_deletion_tombstones: { signed_wipe_command: 'TEXT' },
  device_wipe_tombstones: { signed_wipe_command: 'TEXT' },
}

let connection: Connection | undefined

/** Opens the file on first use. If its schema cannot be completed, the next call tries again. */
export function getCentralDb(): Connection {
  if (!connection) {
    const opened = new Connection(CENTRAL_DB_PATH, PRAGMAS)
    try {
      initCentralSchema(opened)
    } catch (error) {
      opened.close()
      throw error
    }
    connection = opened
  }
  return connection
}

export function initCentralSchema(file: Connection): void {
  // Columns of existing tables come first, because the indexes use them. New tables get theirs afterwards.
  addLaterColumns(file)
  for (const table of TABLES) ensureTable(file, table)
  addLaterColumns(file)
}

function addLaterColumns(file: Connection): void {
  for (const [table, columns] of Object.entries(LATER_COLUMNS)) ensureColumns(file, table, columns)
}

export function closeCentralDatabase(): void {
  const closing = connection
  connection = undefined
  try {
    closing?.checkpoint()
  } catch {
    // The file is still open in another process, whose next checkpoint includes these changes.
  }
  closing?.close()
}

export const platformInquiriesDb = makeDb(getCentralDb)
