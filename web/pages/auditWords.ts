/**
 * The words of the audit trail, for scripts that import nothing. They are many, and no screen waits for them: the
 * server puts its rows into words itself.
 */
import { QorveliumAuditLocalization } from '../../core/audit/index.ts'

globalThis.QorveliumAuditLocalization = QorveliumAuditLocalization
