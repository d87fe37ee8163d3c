/**
 * What the screens of the application share: lists, tabs, refreshing, and the prompt for a manager's
 * password.
 */
import { formatDateTime, parseToUtcDate } from '../engines/index.ts'
import { closeModal, hasModalUnsavedChanges, openModal, raw, showToast } from '../kit/index.ts'
import { erpModules } from '../shell/modules.ts'
import { watchAccountingChanges } from './accountingCaches.ts'
import { moduleConfigs } from './lists/definition.ts'
import { exportModuleToExcel, printModuleTable } from './lists/output.ts'
import { moduleData } from './lists/rows.ts'
import { renderModuleShell, updateModuleTable } from './lists/shell.ts'
import * as prompts from './prompts.ts'
import { refreshActiveModule, triggerGlobalRefresh, watchRefreshes } from './refresh.ts'

export { formatReferenceType } from '../../core/referenceTypes.ts'
export { isEgyptCompany } from '../engines/index.ts'
export * from './callButtons.ts'
export * from './documentDialogs.ts'
export * from './figureCards.ts'
export * from './figures.ts'
export * from './lists/actions.ts'
export type { Column } from './lists/columns.ts'
export { defineList, type ListDefinition } from './lists/definition.ts'
export * from './lists/loading.ts'
export * from './lists/older.ts'
export { exportModuleToExcel, printModuleTable } from './lists/output.ts'
export * from './lists/rows.ts'
export * from './lists/shell.ts'
export * from './lists/wording.ts'
export * from './posting.ts'
export * from './prompts.ts'
export * from './refresh.ts'
export * from './reportParts.ts'
export * from './tabs.ts'
export * from './tools.ts'
export * from './workspaceScreen.ts'

const published = {
  /** Scripts that import nothing pass markup as text. */
  openModal: (markup: unknown, customClass?: string) => openModal(raw(String(markup)), customClass),
  closeModal,
  hasModalUnsavedChanges,
  showToast,
  triggerGlobalRefresh,
  parseAsLocalDate: parseToUtcDate,
  formatDate: formatDateTime,
  promptManagerPassword: prompts.promptManagerPassword,
}

const members = {
  _moduleConfigs: moduleConfigs,
  _moduleData: moduleData,
  refreshActiveModule,
  triggerGlobalRefresh,
  renderModuleShell,
  updateModuleTable,
  exportModuleToExcel,
  printModuleTable,
  ...prompts,
}

/**
 * Publishes these functions to scripts that import nothing, as global variables and as members of
 * `erpModules`.
 */
export function publishFrame(): void {
  Object.assign(globalThis, published)
  Object.assign(erpModules, members)
  watchAccountingChanges()
  watchRefreshes()
}
