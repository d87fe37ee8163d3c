import type { SuperAdminSettingsPayload } from '../../../src/backoffice/settings/payload.ts'

interface SettingsState {
  /** As the server last gave them, with what has been saved since. */
  data: SuperAdminSettingsPayload | null
  activeTab: string
}

export const _saSettingsState: SettingsState = { data: null, activeTab: 'account' }
