import type { Row } from '../../http/routes.ts'

/** The primary administrator's own settings, sessions and backups. */
export const settingsRows: Row[] = []
