/** Opens the ledger of an account from a line of a statement, and returns to that statement. */
import type { Period } from '../../../frame/index.ts'
import { act, callMember, type Html, html } from '../../../kit/index.ts'
import { addMembers, erpModules } from '../../../shell/modules.ts'

type Statement = 'pnl' | 'balance-sheet'

export interface ReturnContext extends Period {
  source: 'reports'
  reportType: Statement
  itemKey: string
  itemLabel: string
  reportsState: ReportsState | null
}

/** The selected report and the filters of the report screen. */
export interface ReportsState extends Partial<Period> {
  activeTab?: string
  fiscalYearId?: string
  periodId?: string
  includeDrafts?: boolean
  customerId?: string
  status?: string
  salesViewMode?: 'customers' | 'invoices'
}

/** The dates that a statement covers. Without a year, it covers all years. */
interface StatementDays extends Partial<Period> {
  fiscalYearId?: string | null
}

declare module '../../../kit/act.ts' {
  interface ErpModules {
    _reportsState?: ReportsState | null
    /** The line whose accounts are shown once its statement has been loaded. */
    _pendingReportLine?: Pick<ReturnContext, 'itemKey' | 'itemLabel'> | null
    _currentIncomeStatement?: { filters?: StatementDays } | null
    _currentBalanceSheet?: { filters?: StatementDays } | null
  }
}

const REPORTS: Readonly<
  Record<Statement, { name: string; loaded: '_currentIncomeStatement' | '_currentBalanceSheet' }>
> = {
  pnl: { name: 'قائمة الدخل والأرباح والخسائر', loaded: '_currentIncomeStatement' },
  'balance-sheet': { name: 'الميزانية العمومية والمركز المالي', loaded: '_currentBalanceSheet' },
}

export function returnBanner(context: ReturnContext | null | undefined): Html | undefined {
  if (!context) return undefined
  const { reportType, itemLabel, dateFrom, dateTo } = context
  const { name } = REPORTS[reportType] ?? REPORTS['balance-sheet']
  return html`<section class="card way-back">
    <div>
      <strong>تم الانتقال من تقرير ${name} — بند: ${itemLabel}</strong>
      <div class="text-soft">الفترة المحاسبية المطبقة: ${dateFrom && html`من <bdi>${dateFrom}</bdi>`} ${dateTo && html`إلى <bdi>${dateTo}</bdi>`}</div>
    </div>
    <button type="button" class="btn" ${act('click', returnFromLedgerToReport)}>العودة إلى ${name}</button>
  </section>`
}

export function openAccountLedgerFromReport(
  accountId: string,
  reportType: Statement,
  itemKey: string,
  itemLabel: string,
): unknown {
  const reportsState = erpModules._reportsState ?? null
  const report = REPORTS[reportType]
  const loaded = report && erpModules[report.loaded]?.filters
  const dateOf = (end: keyof Period) => (report && (reportsState?.[end] || loaded?.[end])) || ''
  const dates = { dateFrom: dateOf('dateFrom'), dateTo: dateOf('dateTo') }
  const fiscalYearId = loaded ? loaded.fiscalYearId || 'ALL' : ''
  const returnContext: ReturnContext = {
    source: 'reports',
    reportType,
    itemKey,
    itemLabel,
    ...dates,
    reportsState: reportsState && { ...reportsState },
  }
  return callMember('openAccountLedger', accountId, { fiscalYearId, ...dates, returnContext })
}

/** Opens the report with its previous filters, and the accounts of the line from which the user came. */
export function returnFromLedgerToReport(): void {
  const context = erpModules._glReturnContext
  erpModules._glReturnContext = null
  if (context) {
    const { reportsState, reportType, itemKey, itemLabel } = context
    erpModules._reportsState = { ...(reportsState ?? erpModules._reportsState), activeTab: reportType }
    erpModules._pendingReportLine = itemKey ? { itemKey, itemLabel } : null
  }
  location.hash = '#/reports'
}

export const members = addMembers({ openAccountLedgerFromReport, returnFromLedgerToReport })
