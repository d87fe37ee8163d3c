import { compare, reportTime } from '../../tests/bench.ts'
import { fillYear, readAccountDays } from '../../tests/busyYear.ts'
import { COMPANY } from '../../tests/company.ts'
import { getBalanceSheet } from './balanceSheet.ts'
import { getIncomeStatement } from './incomeStatement.ts'
import { getTrialBalanceReport, trialBalanceRows } from './trialBalance.ts'

fillYear()

compare('The income statement', () => getIncomeStatement(COMPANY), readAccountDays, 10)
compare('The balance sheet', () => getBalanceSheet(COMPANY), readAccountDays, 10)
compare('The trial balance', () => trialBalanceRows(COMPANY, {}), readAccountDays, 10)

const times: number[] = []
for (let round = 0; round < 10; round++) {
  const start = performance.now()
  await getTrialBalanceReport(COMPANY)
  times.push(performance.now() - start)
}
reportTime('The trial balance with its audit of each entry', times, 500)
