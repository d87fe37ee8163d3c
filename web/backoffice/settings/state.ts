import type { SuperAdminSettingsPayload } from '../../../src/backoffice/settings/payload.ts'

interface SettingsState {
  /** The last response of the server, with everything that was saved since. */
  data: SuperAdminSettingsPayload | null
  activeTab: string
}

export const _saSettingsState: SettingsState = { data: null, activeTab: 'account' }
