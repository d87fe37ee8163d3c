/*
 * Creates the table of dashboard widgets per user and gives each company a set of support contact
 * settings. The contact values come from the shared defaults in core, and one row per setting is
 * offered to the settings table of each company.
 */
import { AUTHORITATIVE_CONTACT_DEFAULTS as CONTACT } from '../../../core/contact.ts'
import type { Connection } from '../connection.ts'
import { COMPANY, ensureTable, insertIfMissing, NOW } from '../schema.ts'
import { companyIds } from './chart.ts'
import type { Migration } from './registry.ts'

/**
 * The property names are stored as setting_key, so renaming one would add a new setting instead of
 * changing the old.
 */
const SETTINGS = {
  contact_company_name: CONTACT.companyName,
  contact_location: CONTACT.location,
  contact_phone: CONTACT.phone,
  contact_email: CONTACT.email,
  support_phone: CONTACT.supportPhone,
  support_email: CONTACT.supportEmail,
  support_hours: CONTACT.supportHours,
  support_website: CONTACT.website,
}

export const v10: Migration = {
  version: 10,
  name: '010_phase5_personalized_dashboard_and_contact_settings',
  description: 'Dashboard preferences of each user; support contacts of each company',
  up(connection) {
    // The UNIQUE constraint allows one row per user, company and widget, and deleting a user
    // deletes that user's rows.
    ensureTable(connection, {
      name: 'user_dashboard_preferences',
      columns: `id TEXT PRIMARY KEY,
        user_id TEXT NOT NULL REFERENCES users(id) ON DELETE CASCADE,
        ${COMPANY},
        widget_id TEXT NOT NULL,
        is_visible INTEGER NOT NULL DEFAULT 1,
        sort_order INTEGER NOT NULL DEFAULT 0,
        config_json TEXT DEFAULT '{}',
        created_at ${NOW},
        updated_at ${NOW},
        UNIQUE (user_id, company_id, widget_id)`,
      indexes: ['idx_user_dash_pref_user (user_id, company_id)'],
    })
    for (const companyId of companyIds(connection)) addSettings(connection, companyId)
  },
}

function addSettings(connection: Connection, company_id: string): void {
  for (const [setting_key, setting_value] of Object.entries(SETTINGS)) {
    // The id is derived, not random: company c1 and support_phone give c1_support_phone, so a
    // repeated run arrives at the same id.
    const id = `${company_id}_${setting_key}`
    const setting = { id, company_id, setting_key, setting_value, setting_group: 'general' }
    insertIfMissing(connection, 'company_settings', setting)
  }
}
