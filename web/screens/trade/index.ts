/** Loads the screens and dialogs of sales and purchasing. */
import './documents/index.ts'
import './editors/index.ts'
import './lists/index.ts'
import './returns/index.ts'
import './vouchers/index.ts'
import './workspace.ts'
