/** The screen of the company's database: its state, backups, restore and location. */

import { render } from '../../../kit/index.ts'
import { addMembers } from '../../../shell/modules.ts'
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
  // The other tabs also need the names and folder of the backups.
  if (tab !== 'status') void loadStatus()
}

/** The members under which other scripts and markup call these functions. */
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
export const members = addMembers(published, dataLocation, { renderDangerZone, executeSafeReset })
