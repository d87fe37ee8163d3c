import type { Ctx } from '../../http/context.ts'
import { endpoint } from '../../http/endpoint.ts'
import type { Handler } from '../../http/routes.ts'
import { getEmployeeLedgerActivityReport } from './employeeAccounts.ts'
import { getManufacturingLaborReport } from './labor.ts'
import {
  getEarningsAndDeductionsReport,
  getPayrollReconciliationReport,
  getSalaryExpenseByDepartmentReport,
} from './payroll.ts'
import type { ReportFilters } from './report.ts'
import { getEmployeeHistoryReport, getEmployeeRegisterReport, getHeadcountReport } from './staff.ts'

type Report = (companyId: string, filters: ReportFilters, actor: Ctx) => object

/**
 * The endpoint of a report. `names` lists its filters, separated by spaces; `renamed` gives the query
 * parameters that are named differently.
 */
const reportEndpoint = (read: Report, names: string, renamed: Record<string, string> = {}): Handler =>
  endpoint((ctx) => {
    const sources = Object.fromEntries(names.split(' ').map((name) => [name, renamed[name] ?? name]))
    const filters = Object.entries(sources).map(([name, source]) => [name, ctx.query[source] || null])
    return read(ctx.companyId, Object.fromEntries(filters), ctx)
  })

const DATES = { date_from: 'from_date', date_to: 'to_date' }

/** The endpoints of the staff reports. No route uses them. */
export const staffReports: Record<string, Handler> = {
  getEmployeeRegisterReport: reportEndpoint(getEmployeeRegisterReport, 'search department_id status'),
  getEmployeeHistoryReport: endpoint((ctx) => getEmployeeHistoryReport(ctx.companyId, ctx.params.id, ctx)),
  getHeadcountReport: endpoint((ctx) => getHeadcountReport(ctx.companyId, {}, ctx)),
  getEarningsAndDeductionsReport: reportEndpoint(
    getEarningsAndDeductionsReport,
    'run_id department_id employee_id year month',
  ),
  getSalaryExpenseByDepartmentReport: reportEndpoint(getSalaryExpenseByDepartmentReport, 'run_id year month'),
  getPayrollReconciliationReport: reportEndpoint(getPayrollReconciliationReport, 'year status'),
  getEmployeeLedgerActivityReport: reportEndpoint(
    getEmployeeLedgerActivityReport,
    'employee_id date_from date_to',
    DATES,
  ),
  getManufacturingLaborReport: reportEndpoint(getManufacturingLaborReport, 'status date_from date_to', DATES),
}
