export { renderGeneralLedgerTab } from './generalLedger.ts'
export { renderTrialBalanceTab } from './trialBalance.ts'

import './returnToReport.ts'
