/** The company's database: its state, backups, restore and place, and the way to start anew. */

import { render } from '../../../kit/index.ts'
import { erpModules } from '../../../shell/modules.ts'
import { backupPane, handleCreateLocalBackup } from './backup.ts'
import * as dataLocation from './location.ts'
import { copyDbPathToClipboard, openFolderInExplorer } from './paths.ts'
import {
  executeUnifiedStorageMigration,
  pickUnifiedFolderForMigration,
  relocationPane,
} from './relocation.ts'
import { executeSafeReset, renderDangerZone } from './reset.ts'
import * as restore from './restore.ts'
import { LOADING, loadStatus } from './status.ts'
import { isTab, switchUnifiedDatabaseTab, tabbedView } from './tabs.ts'

function renderUnifiedDatabaseManagementView(view: HTMLElement, tab = 'status'): void {
  render(
    view,
    tabbedView({
      status: LOADING,
      backup: backupPane(),
      restore: restore.restorePane(),
      migration: relocationPane(),
    }),
  )
  switchUnifiedDatabaseTab(isTab(tab) ? tab : 'status')
  // Whichever tab is open: the names of the backups are needed there too.
  if (tab !== 'status') void loadStatus()
}

/** The members by which scripts of the page call them. */
const published = {
  renderUnifiedDatabaseManagementView,
  switchUnifiedDatabaseTab,
  handleCreateLocalBackup,
  handleSelectRestoreFile: restore.handleSelectRestoreFile,
  handleWebFileSelected: restore.handleWebFileSelected,
  restoreSpecificBackup: restore.restoreSpecificBackup,
  validateSelectedRestoreFile: restore.validateSelectedRestoreFile,
  confirmAndExecuteRestore: restore.confirmAndExecuteRestore,
  pickUnifiedFolderForMigration,
  executeUnifiedStorageMigration,
  copyDbPathToClipboard,
  openFolderInExplorer,
}

Object.assign(globalThis, published)
Object.assign(erpModules, published, dataLocation, { renderDangerZone, executeSafeReset })
