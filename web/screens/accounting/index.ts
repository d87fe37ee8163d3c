/** The accounting workspace with all that is opened in it. */
import './accounts/index.ts'
import './entries/index.ts'
import './reports/index.ts'
import './workspace.ts'
