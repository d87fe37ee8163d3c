/** Loads the accounting workspace with its dialogs. */
import './accounts/index.ts'
import './entries/index.ts'
import './reports/index.ts'
import './workspace.ts'
