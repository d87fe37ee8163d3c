import type { Migration } from './registry.ts'

export const v113: Migration = {
  version: 113,
  name: '113_companies_that_file',
  description: 'Enables electronic invoicing for companies that already file invoices',
  up(connection) {
    // Submissions after the last change of the switch show that the company files invoices.
    connection.exec(`
      INSERT INTO company_settings (id, company_id, setting_key, setting_value)
      SELECT DISTINCT 'set_eta_on_' || company_id, company_id, 'eta_enabled', 'true' FROM eta_submissions filed
      WHERE NOT EXISTS (
        SELECT 1 FROM company_settings own WHERE own.company_id = filed.company_id
          AND setting_key = 'eta_enabled' AND datetime(own.updated_at) > datetime(filed.created_at))
      ON CONFLICT (company_id, setting_key) DO UPDATE SET setting_value = 'true'`)
  },
}
