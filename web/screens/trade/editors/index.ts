/** Loads the dialogs that write and correct invoices. */
import './editor.ts'
