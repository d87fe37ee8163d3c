/** Loads the reports. */
import './movements/index.ts'
import './output.ts'
import './trialBalance/index.ts'
import './workspace.ts'
