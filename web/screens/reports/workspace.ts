/** Workspace with the financial statements and other reports. */
import { drawWorkspace, openTab, type TabSpec, type Workspace } from '../../frame/index.ts'
import { callMember } from '../../kit/index.ts'
import { addMembers } from '../../shell/modules.ts'
import { type ReportTab, reportsState } from './filters.ts'
import { renderAccountMappingsTab } from './mappings.ts'
import { renderSalesCustomersTab } from './sales.ts'
import { renderBalanceSheetTab } from './statements/balance.ts'
import { renderIncomeStatementTab } from './statements/income.ts'

const TABS: readonly (TabSpec & { key: ReportTab })[] = [
  {
    key: 'pnl',
    label: 'قائمة الدخل (P&L)',
    rights: ['accounting.report.view'],
    draw: renderIncomeStatementTab,
  },
  {
    key: 'balance-sheet',
    button: 'bs',
    label: 'الميزانية العمومية (Balance Sheet)',
    rights: ['accounting.report.view'],
    draw: renderBalanceSheetTab,
  },
  {
    key: 'sales',
    button: 'salesrep',
    label: 'تقرير المبيعات والعملاء والمطابقة',
    rights: ['accounting.report.view', 'sales.customer.view', 'sales.invoice.view'],
    draw: renderSalesCustomersTab,
  },
  {
    key: 'mappings',
    label: 'تصنيف وخرائط الحسابات',
    rights: ['accounting.report.view'],
    draw: renderAccountMappingsTab,
  },
  {
    key: 'warehouse-movement',
    button: 'whrep',
    label: 'حركة وأرصدة المستودعات',
    rights: ['inventory.warehouse.view', 'accounting.report.view'],
    draw: (view) => callMember('renderWarehouseMovementReport', view),
  },
  {
    key: 'manufacturing',
    button: 'mfgrep',
    label: 'تقارير التصنيع وتكاليف الإنتاج',
    rights: ['accounting.report.view', 'manufacturing.bom.view', 'manufacturing.order.view'],
    draw: (view) => callMember('renderManufacturingReports', view),
  },
]

const WORKSPACE: Workspace = { area: 'reports-tab-content', switchTab: 'switchReportTab', tabs: TABS }

function renderReports(view: HTMLElement): void {
  const tab = (reportsState().activeTab as ReportTab) || 'pnl'
  reportsState().activeTab = tab
  drawWorkspace(view, WORKSPACE, tab, {
    title: 'التقارير والقوائم المالية المعتمدة (Financial Reports)',
    purpose: 'قوائم ختامية وتشغيلية متكاملة ومطابقة لميزان المراجعة ودفتر الأستاذ العام',
  })
}

function switchReportTab(tab: ReportTab): Promise<void> {
  reportsState().activeTab = tab
  return openTab(WORKSPACE, tab)
}

export const members = addMembers({ renderReports, switchReportTab })
