/** Loads the dialogs of customers and suppliers, and the account statements. */
import './dialogs.ts'
import './statement/dialog.ts'
import './statement/paper.ts'
