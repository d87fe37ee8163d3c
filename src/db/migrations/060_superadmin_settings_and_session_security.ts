import type { Migration } from './registry.ts'

export const v60: Migration = {
  version: 60,
  name: '060_superadmin_settings_and_session_security',
  description: '',
  up() {},
}
