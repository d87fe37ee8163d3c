/** Electronic invoices: connection settings, and submission to the tax authority. */
import './settings.ts'
import './submission.ts'

export { runConnectionTest } from './connection.ts'
export { etaForm } from './form.ts'
