/** Invoices: looked at, voided, printed. */
import './paper.ts'
import './view.ts'
import './voiding.ts'
