/** Sales and purchasing with all that is opened in them. */
import './lists/index.ts'
import './workspace.ts'
