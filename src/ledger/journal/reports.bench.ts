import { compare, reportTime } from '../../../tests/bench.ts'
import { fillYear, readAccountDays } from '../../../tests/busyYear.ts'
import { COMPANY } from '../../../tests/company.ts'
import { getJournalEntries } from './queries.ts'
import { getTrialBalance } from './trialBalance.ts'

fillYear()

compare('The trial balance', () => getTrialBalance(COMPANY), readAccountDays, 10)

const times = Array.from({ length: 20 }, () => {
  const start = performance.now()
  getJournalEntries(COMPANY, { limit: 50 })
  return performance.now() - start
})
reportTime('The first page of the journal', times, 50)
