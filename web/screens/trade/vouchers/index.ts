/** Loads the dialogs, views and printing of receipts and payments. */
import './dialog.ts'
import './paper.ts'
import './view.ts'
