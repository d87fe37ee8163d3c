/** Loads the lists of sales and purchasing. */
import './invoices.ts'
import './parties.ts'
import './returns.ts'
