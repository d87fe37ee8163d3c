/** Loads the dialogs, views and printing of returns. */
import './dialog.ts'
import './view.ts'
