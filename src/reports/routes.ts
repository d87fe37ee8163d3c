import type { Ctx } from '../http/context.ts'
import { endpoint } from '../http/endpoint.ts'
import { can } from '../http/guards.ts'
import { Refusal } from '../http/refusal.ts'
import { type Route, route } from '../http/routes.ts'
import { getTrialBalance } from '../ledger/journal/trialBalance.ts'
import { getWarehouseMovementReport, sentFilters } from '../stock/moves/movementReport.ts'
import { getBalanceSheet } from './balanceSheet.ts'
import { getIncomeStatement } from './incomeStatement.ts'
import { getAccountMappings, updateAccountMapping } from './mappings.ts'
import { createProject, getProjects } from './projects.ts'
import { getSalesAndCustomersReport } from './salesReport.ts'
import {
  getAccountsPayableAging,
  getAccountsReceivableAging,
  getCashFlowStatement,
  getProjectProfitability,
} from './summaries.ts'
import { getTrialBalanceReport } from './trialBalance.ts'
import type { StatementFilters } from './types.ts'

const view = can('accounting.report.view')

type Query = Readonly<Record<string, string | undefined>>

const statementFilters = ({
  fiscalYearId,
  periodId,
  dateFrom,
  dateTo,
  includeDrafts,
}: Query): StatementFilters => ({
  fiscalYearId,
  periodId,
  dateFrom,
  dateTo,
  includeDrafts: includeDrafts === 'true',
})

/** Reports of the path `reports/:id`, by name. */
const SUMMARIES = new Map<string, (ctx: Ctx) => object>([
  ['trial-balance', ({ companyId }) => getTrialBalance(companyId)],
  ['ar-aging', ({ companyId, query }) => getAccountsReceivableAging(companyId, query.asOfDate)],
  ['ap-aging', ({ companyId, query }) => getAccountsPayableAging(companyId, query.asOfDate)],
  ['cash-flow', ({ companyId, query }) => getCashFlowStatement(companyId, query.startDate, query.endDate)],
  ['project-profitability', projectProfitability],
  ['warehouse-movement', movementReport],
  ['warehouse-movements', movementReport],
])

function projectProfitability({ companyId, query }: Ctx) {
  if (!query.projectId) throw new Refusal('معرف المشروع مطلوب.')
  return getProjectProfitability(companyId, query.projectId)
}

function movementReport({ companyId, query }: Ctx) {
  return getWarehouseMovementReport(companyId, sentFilters(query))
}

function summary(ctx: Ctx): object {
  const report = SUMMARIES.get(ctx.params.id)
  if (!report) throw new Refusal('نوع التقرير غير مدعوم.')
  return report(ctx)
}

export const projectRoutes: Route[] = [
  route(
    'GET',
    'projects',
    can('projects.project.view'),
    endpoint(({ companyId }) => getProjects(companyId)),
  ),
  route(
    'POST',
    'projects',
    can('projects.project.create'),
    endpoint(({ companyId, body }) => createProject(companyId, body), {
      status: 201,
      message: 'تم إنشاء المشروع بنجاح.',
    }),
  ),
]

export const reportRoutes: Route[] = [
  route(
    'GET',
    'reports/trial-balance-statement',
    view,
    endpoint(({ companyId, query }) =>
      getTrialBalanceReport(companyId, {
        ...query,
        accountCodeFrom: query.accountCodeFrom || query.accountRangeFrom,
        accountCodeTo: query.accountCodeTo || query.accountRangeTo,
        showZeroAccounts: query.showZeroAccounts === 'true',
        includeDrafts: query.includeDrafts === 'true',
      }),
    ),
  ),
  route(
    'GET',
    ['reports/income-statement', 'reports/pnl', 'reports/profit-loss'],
    view,
    endpoint(({ companyId, query }) => getIncomeStatement(companyId, statementFilters(query))),
  ),
  route(
    'GET',
    'reports/balance-sheet',
    view,
    endpoint(({ companyId, query }) => getBalanceSheet(companyId, statementFilters(query))),
  ),
  route(
    'GET',
    ['reports/sales-customers', 'reports/sales'],
    can('accounting.report.view', 'sales.customer.view', 'sales.invoice.view'),
    endpoint(({ companyId, query }) =>
      getSalesAndCustomersReport(companyId, {
        fiscalYearId: query.fiscalYearId || null,
        periodId: query.periodId || null,
        customerId: query.customerId || null,
        status: query.status || null,
        dateFrom: query.dateFrom || null,
        dateTo: query.dateTo || null,
      }),
    ),
  ),
  route(
    'GET',
    'reports/account-mappings',
    view,
    endpoint(({ companyId }) => getAccountMappings(companyId)),
  ),
  route(
    'PUT',
    'reports/account-mappings/:id',
    can('accounting.account.edit'),
    endpoint((ctx) => updateAccountMapping(ctx, ctx.params.id, ctx.body), {
      message: 'تم تحديث تصنيف الحساب في القوائم المالية بنجاح.',
      missing: 'الحساب غير موجود في دليل حسابات الشركة.',
    }),
  ),
  route('GET', 'reports/:id', view, endpoint(summary)),
]
