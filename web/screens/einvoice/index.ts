/** Electronic invoices: how a company is connected with the tax authority, and what it files there. */
import './settings.ts'
import './submission.ts'

export { runConnectionTest } from './connection.ts'
export { etaForm } from './form.ts'
