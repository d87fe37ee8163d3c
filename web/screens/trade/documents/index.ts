/** Loads the views of invoices, their voiding and their printing. */
import './paper.ts'
import './view.ts'
import './voiding.ts'
