/** Sales and purchasing with all that is opened in them. */
import './documents/index.ts'
import './editors/index.ts'
import './lists/index.ts'
import './returns/index.ts'
import './vouchers/index.ts'
import './workspace.ts'
