import type { Migration } from './registry.ts'

export const v10: Migration = {
  version: 10,
  name: '010_phase5_personalized_dashboard_and_contact_settings',
  description: '',
  up() {},
}
