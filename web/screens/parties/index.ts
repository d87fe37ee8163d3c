/** Customers and suppliers, and the statements of their accounts. */
import './dialogs.ts'
import './statement/dialog.ts'
import './statement/paper.ts'
