/** Receipts and payments: recorded, looked at, voided, printed. */
import './dialog.ts'
import './paper.ts'
import './view.ts'
