import { ensureColumns, ensureTable, insertIfMissing, NOW } from '../schema.ts'
import type { Migration } from './registry.ts'

/** The settings of the back office with their initial values, by group. */
export const OFFICE_SETTINGS = {
  security: {
    session_timeout_minutes: '1440',
    inactivity_logout_enabled: '1',
    inactivity_timeout_minutes: '30',
    max_failed_logins: '5',
    lockout_duration_minutes: '15',
  },
  dashboard: {
    language: 'ar',
    theme: 'dark_navy',
    default_page_size: '20',
    notify_inquiries: '1',
    notify_failed_logins: '1',
  },
  system: {
    display_timezone: 'Africa/Cairo',
    date_format: 'YYYY-MM-DD',
    time_format: '24h',
    auto_backup_enabled: '1',
    backup_retention_days: '30',
  },
} as const

export const v60: Migration = {
  version: 60,
  name: '060_superadmin_settings_and_session_security',
  description: 'Settings of the back office; when each session was last used',
  up(connection) {
    ensureTable(connection, {
      name: 'superadmin_settings',
      columns: `id TEXT PRIMARY KEY,
        user_id TEXT REFERENCES users(id) ON DELETE CASCADE,
        setting_key TEXT NOT NULL,
        setting_value TEXT NOT NULL,
        setting_group TEXT NOT NULL DEFAULT 'general',
        created_at ${NOW},
        updated_at ${NOW},
        UNIQUE (user_id, setting_key)`,
      indexes: ['idx_sa_settings_user (user_id)', 'idx_sa_settings_group (setting_group)'],
    })
    ensureColumns(connection, 'sessions', { last_active_at: 'TEXT' }, 'ignore')
    connection.run('UPDATE sessions SET last_active_at = created_at WHERE last_active_at IS NULL')

    const owner = connection.get("SELECT id FROM users WHERE id = 'user_superadmin'") && 'user_superadmin'
    for (const [setting_group, settings] of Object.entries(OFFICE_SETTINGS))
      for (const [setting_key, setting_value] of Object.entries(settings))
        insertIfMissing(connection, 'superadmin_settings', {
          id: `saset_${setting_key}`,
          user_id: owner,
          setting_key,
          setting_value,
          setting_group,
        })
  },
}
