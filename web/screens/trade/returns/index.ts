/** Returns: written, looked at, posted, cancelled and printed. */
import './dialog.ts'
import './view.ts'
