/**
 * Publishes the words of the audit log for scripts that import nothing. They have a script of their own
 * because they are many and no screen waits for them: the server translates its entries itself.
 */
import { QorveliumAuditLocalization } from '../../core/audit/index.ts'

globalThis.QorveliumAuditLocalization = QorveliumAuditLocalization
