/** The statements of the large company. */
import { compare } from '../../tests/bench.ts'
import { fillYear, readAccountDays } from '../../tests/busyYear.ts'
import { COMPANY } from '../../tests/company.ts'
import { getBalanceSheet } from './balanceSheet.ts'
import { getIncomeStatement } from './incomeStatement.ts'
import { getTrialBalanceReport } from './trialBalance.ts'

fillYear()

compare('The income statement', () => getIncomeStatement(COMPANY), readAccountDays, 10)
compare('The balance sheet', () => getBalanceSheet(COMPANY), readAccountDays, 10)
compare('The trial balance with its audit', () => getTrialBalanceReport(COMPANY), readAccountDays, 20)
