import type { QorveliumAuditLocalization as AuditWords } from '../../core/audit/index.ts'
import type { ErpModules } from './act.ts'
import type { DesktopBridge } from './bridge.ts'
import type { NotificationHost } from './toast.ts'

/** Global variables that the scripts of a page share. Modules import the values instead. */
declare global {
  var erpModules: ErpModules | undefined
  var QorveliumAuditLocalization: typeof AuditWords | undefined
  var QorveliumNotifications: NotificationHost | undefined
  /** See `setCustomModalCloseHandler`. */
  var _customModalCloseHandler: (() => unknown) | null | undefined
  var zorozirerIdazere: DesktopBridge | undefined
}
