import { settings } from '../company/settings.ts'

/** Whether the company posts manufacturing to the ledger. Stock and orders keep their costs either way. */
export const postsManufacturing = (companyId: string): boolean =>
  ['true', '1'].includes(settings.read(companyId, 'manufacturing_gl_posting_enabled') ?? '')
