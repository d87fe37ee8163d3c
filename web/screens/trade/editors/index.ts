/** Invoices: written and corrected. */
import './editor.ts'
