/** What is read out of the books. */
import './movements/index.ts'
import './output.ts'
import './trialBalance/index.ts'
import './workspace.ts'
