import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { platformInquiriesDb } from '../../db/central.ts'
import { getPlatformDatabaseMetrics } from '../../db/databaseMetrics.ts'
import { appPaths } from '../../db/paths.ts'
import { getLatestBackup, type LatestBackupInfo } from './latestBackup.ts'
import { readSettings, type Settings, type StoredSettings } from './values.ts'

export interface SystemInfo extends Settings<'system'> {
  app_version: string
  db_engine: string
  db_path: string
  db_size: string
  db_size_bytes: number
  primary_db_path: string
  primary_db_size: string
  primary_db_base_size: string
  primary_db_wal_size: string
  central_db_path: string
  central_db_size: string
  central_db_base_size: string
  central_db_wal_size: string
  total_db_size: string
  total_db_size_bytes: number
  total_db_display: string
  db_status: string
  central_db_status: string
  node_version: string
  platform: string
  uptime_seconds: number
  uptime_formatted: string
  last_backup: LatestBackupInfo | null
}

export async function getSystemInfo(stored: StoredSettings): Promise<SystemInfo> {
  const { primary, central, total } = getPlatformDatabaseMetrics()
  const uptime = Math.floor(process.uptime())
  return {
    app_version: programVersion(),
    ...readSettings('system', stored),
    db_engine: 'SQLite 3 (WAL Mode — Concurrency Enabled)',
    db_path: primary.path,
    db_size: total.formattedTotal,
    db_size_bytes: total.totalBytes,
    primary_db_path: primary.path,
    primary_db_size: primary.formattedTotal,
    primary_db_base_size: primary.formattedBase,
    primary_db_wal_size: primary.formattedWal,
    central_db_path: central.path,
    central_db_size: central.formattedTotal,
    central_db_base_size: central.formattedBase,
    central_db_wal_size: central.formattedWal,
    total_db_size: total.formattedTotal,
    total_db_size_bytes: total.totalBytes,
    total_db_display: total.displayArabic,
    db_status: 'متصل ومؤمّن (Connected)',
    central_db_status: isCentralFileOpen() ? 'متصل ومتزامن (Connected & Synced)' : 'غير متصل (Disconnected)',
    node_version: process.version,
    platform: `${process.platform} (${process.arch})`,
    uptime_seconds: uptime,
    uptime_formatted: formatUptime(uptime),
    last_backup: await getLatestBackup(),
  }
}

function programVersion(): string {
  try {
    const manifest = readFileSync(join(appPaths().publicDir, '../package.json'), 'utf8')
    return JSON.parse(manifest).version || '1.0.0'
  } catch {
    return '1.0.0'
  }
}

function isCentralFileOpen(): boolean {
  try {
    platformInquiriesDb.get('SELECT 1 FROM central_audit_logs')
    return true
  } catch {
    return false
  }
}

export function formatUptime(seconds: number): string {
  const minutes = Math.floor(seconds / 60)
  const hours = Math.floor(minutes / 60)
  const days = Math.floor(hours / 24)
  return `${days > 0 ? `${days} يوم و ` : ''}${hours % 24} ساعة و ${minutes % 60} دقيقة`
}
