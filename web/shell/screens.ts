/** The table of all screens. Router, sidebar, refresh and live events use it. */
import type { MemberFor } from '../kit/act.ts'
import type { IconName } from '../kit/icons.ts'
import { erpModules } from './modules.ts'

/**
 * Draws a screen into its own element. If `tab` is given, the screen should open it; if it opens another, the
 * router switches.
 */
export type Renderer = (view: HTMLElement, tab?: string) => unknown

/** A member that opens the tab with a given key. */
export type TabSwitch = MemberFor<[tab: never]>

export interface Screen {
  /** The address, after "#/". */
  route: string
  title: string
  breadcrumb: string
  /** The `erpModules` member that draws the screen. */
  renderer: MemberFor<Parameters<Renderer>>
  /**
   * Any of these rights suffices. They are the rights of its tabs, so that every user who may open the screen
   * finds a tab.
   */
  rights?: readonly string[]
  /** Only company administrators may open it. */
  adminOnly?: true
  menu?: MenuEntry
  /** Whether the screen also handles addresses below its own, such as those of its tabs. */
  hasSubRoutes?: true
  tabs?: readonly string[]
  /** The tab for an address that names none. Without it the screen decides. */
  defaultTab?: string
  /** The `erpModules` member that opens a tab. */
  switchTab?: TabSwitch
  /** Titles and breadcrumbs of tabs that have their own. */
  headings?: Record<string, readonly [title: string, breadcrumb: string]>
  /** The `erpModules` member that opens a dialog, by the subroute that leads to it. */
  dialogs?: Record<string, MemberFor<[]>>
  /** The audit modules whose changes refresh the screen at once. Defaults to the first part of the route. */
  refreshNowFor?: readonly string[]
  /** The audit modules whose changes refresh the screen only after a pause in them. */
  refreshWhenQuietFor?: 'all' | readonly string[]
  /** Whether the renderer can draw over the existing screen. */
  refreshesInPlace?: true
}

interface MenuEntry {
  section: string
  title: string
  icon: IconName
  /** The key of the title in the dictionary. */
  translation?: string
  /** Users cannot hide the entry. */
  fixed?: true
}

const OPERATIONS = 'العمليات الرئيسية'
const ERP = 'منظومة ERP المتكاملة'
const SETTINGS = 'الإعدادات والتهيئة'

/** The subjects that post to the ledger or move stock, and so change each other's lists and all reports. */
const BOOKS = ['accounting', 'sales', 'purchasing', 'inventory', 'manufacturing', 'hr']

/** In the order of the sidebar. */
export const SCREENS: readonly Screen[] = [
  {
    route: 'dashboard',
    title: 'لوحة التحكم التنفيذية',
    breadcrumb: 'العمليات / لوحة التحكم',
    renderer: 'renderDashboard',
    menu: { section: OPERATIONS, title: 'لوحة التحكم الرئيسية', icon: 'dashboard' },
    refreshNowFor: [],
    refreshWhenQuietFor: 'all',
    refreshesInPlace: true,
  },
  {
    route: 'apps',
    title: 'دليل التطبيقات ومنظومة البرامج',
    breadcrumb: 'المنظومة / دليل التطبيقات',
    renderer: 'renderAppsDirectoryView',
    menu: { section: OPERATIONS, title: 'دليل التطبيقات', icon: 'apps' },
  },
  {
    route: 'accounting',
    title: 'المالية والمحاسبة العامة',
    breadcrumb: 'المالية / المحاسبة ودفتر الأستاذ',
    renderer: 'renderAccounting',
    rights: [
      'accounting.journal.view',
      'accounting.account.view',
      'accounting.report.view',
      'sales.collection.view',
      'purchasing.invoice.post',
      'purchasing.invoice.cancel',
    ],
    menu: { section: ERP, title: 'المالية والمحاسبة', icon: 'accounting' },
    hasSubRoutes: true,
    tabs: [
      'entries',
      'opening',
      'adjustments',
      'fiscal',
      'payments',
      'accounts',
      'ledger',
      'trial',
      'expenses',
    ],
    switchTab: 'switchAccTab',
    headings: {
      opening: ['القيود الافتتاحية', 'المالية / القيود الافتتاحية'],
      adjustments: ['قيود التسوية', 'المالية / قيود التسوية'],
      fiscal: ['إدارة السنوات والفترات المالية', 'المالية / السنوات والفترات المالية'],
      ledger: ['دفتر الأستاذ العام', 'المالية / دفتر الأستاذ العام'],
      expenses: ['سجل المصروفات', 'المالية / سجل المصروفات'],
    },
    refreshWhenQuietFor: BOOKS,
  },
  {
    route: 'sales',
    title: 'إدارة المبيعات والعملاء',
    breadcrumb: 'التجارة / فواتير المبيعات',
    renderer: 'renderSales',
    rights: ['sales.customer.view', 'sales.invoice.view'],
    menu: { section: ERP, title: 'المبيعات والعملاء', icon: 'sales' },
    hasSubRoutes: true,
    tabs: ['invoices', 'returns', 'customers'],
    switchTab: 'switchSalesTab',
    refreshWhenQuietFor: BOOKS,
  },
  {
    route: 'purchasing',
    title: 'إدارة المشتريات والموردين',
    breadcrumb: 'سلسلة الإمداد / فواتير الشراء',
    renderer: 'renderPurchasing',
    rights: ['purchasing.supplier.view', 'purchasing.invoice.view'],
    menu: { section: ERP, title: 'المشتريات والموردين', icon: 'purchasing' },
    hasSubRoutes: true,
    tabs: ['invoices', 'returns', 'suppliers'],
    switchTab: 'switchPurchTab',
    refreshWhenQuietFor: BOOKS,
  },
  {
    route: 'inventory',
    title: 'المخازن وإدارة المخزون',
    breadcrumb: 'اللوجستيات / أرصدة وحركات المخزون',
    renderer: 'renderInventory',
    rights: [
      'inventory.product.view',
      'inventory.warehouse.view',
      'inventory.transfer.view',
      'inventory.receipt.view',
    ],
    menu: { section: ERP, title: 'المخازن والمستودعات', icon: 'inventory' },
    hasSubRoutes: true,
    tabs: ['products', 'warehouses', 'documents', 'moves', 'warehouse-movement-report'],
    switchTab: 'switchInvTab',
    dialogs: { stock: 'openLowStockReportModal' },
    refreshWhenQuietFor: BOOKS,
  },
  {
    route: 'manufacturing',
    title: 'التصنيع والإنتاج الصناعي',
    breadcrumb: 'المصنع / أوامر التشغيل والوصفات',
    renderer: 'renderManufacturing',
    rights: ['manufacturing.bom.view', 'manufacturing.order.view'],
    menu: { section: ERP, title: 'التصنيع والإنتاج', icon: 'manufacturing' },
    hasSubRoutes: true,
    tabs: ['orders', 'boms', 'costing', 'reports'],
    switchTab: 'switchMfgTab',
    refreshWhenQuietFor: BOOKS,
  },
  {
    route: 'hr',
    title: 'الموارد البشرية',
    breadcrumb: 'الموارد البشرية / إدارة شؤون الموظفين',
    renderer: 'renderHr',
    rights: [
      'hr.employee.view',
      'hr.department.view',
      'hr.position.view',
      'hr.shift.view',
      'hr.attendance.view',
      'hr.leave.view',
    ],
    menu: { section: ERP, title: 'الموارد البشرية', icon: 'people' },
    hasSubRoutes: true,
    tabs: ['employees', 'departments', 'positions', 'shifts', 'attendance', 'leaves'],
    switchTab: 'switchHrTab',
  },
  {
    route: 'reports',
    title: 'التقارير المالية والتشغيلية',
    breadcrumb: 'الذكاء المالي / القوائم المحاسبية',
    renderer: 'renderReports',
    rights: [
      'accounting.report.view',
      'inventory.warehouse.view',
      'sales.customer.view',
      'manufacturing.bom.view',
    ],
    menu: { section: ERP, title: 'التقارير والتحليلات', icon: 'reports' },
    hasSubRoutes: true,
    tabs: ['pnl', 'balance-sheet', 'sales', 'mappings', 'warehouse-movement'],
    switchTab: 'switchReportTab',
    refreshWhenQuietFor: [...BOOKS, 'settings'],
  },
  {
    route: 'reports/trial-balance',
    title: 'ميزان المراجعة المالي',
    breadcrumb: 'التقارير / ميزان المراجعة',
    renderer: 'renderTrialBalanceReport',
    rights: ['accounting.report.view'],
    menu: { section: ERP, title: 'ميزان المراجعة', icon: 'balance', fixed: true },
    refreshWhenQuietFor: [...BOOKS, 'settings'],
    refreshesInPlace: true,
  },
  {
    route: 'reports/manufacturing',
    title: 'تقارير التصنيع وتكاليف الإنتاج والربحية',
    breadcrumb: 'التقارير / تقارير التصنيع والربحية',
    renderer: 'renderManufacturingReports',
    rights: ['accounting.report.view', 'manufacturing.bom.view', 'manufacturing.order.view'],
    refreshWhenQuietFor: BOOKS,
    refreshesInPlace: true,
  },
  {
    route: 'settings/company',
    title: 'إعدادات الشركة والملف التجاري',
    breadcrumb: 'الإدارة / إعدادات الشركة',
    renderer: 'renderCompanySettingsView',
    adminOnly: true,
    menu: { section: SETTINGS, title: 'إعدادات الشركة', icon: 'company' },
    hasSubRoutes: true,
    tabs: ['profile', 'regional', 'eta'],
    switchTab: 'switchSettingsTab',
    refreshWhenQuietFor: ['accounting'],
  },
  {
    route: 'settings/users',
    title: 'المستخدمون والصلاحيات',
    breadcrumb: 'الإدارة / المستخدمون',
    renderer: 'renderUsersManagementView',
    adminOnly: true,
    menu: { section: SETTINGS, title: 'المستخدمون والصلاحيات', icon: 'user' },
    refreshNowFor: ['users', 'roles'],
    // The list shows each user's last sign-in.
    refreshWhenQuietFor: ['auth'],
    refreshesInPlace: true,
  },
  {
    route: 'settings/roles',
    title: 'الأدوار والمجموعات',
    breadcrumb: 'الإدارة / الأدوار والمجموعات',
    renderer: 'renderRolesPermissionsView',
    adminOnly: true,
    menu: {
      section: SETTINGS,
      title: 'الأدوار والمجموعات',
      icon: 'shield',
      translation: 'nav.rolesAndGroups',
    },
    refreshNowFor: ['roles'],
    refreshesInPlace: true,
  },
  {
    route: 'settings/branches',
    title: 'الفروع والمستودعات',
    breadcrumb: 'الإدارة / الفروع والمستودعات',
    renderer: 'renderBranchesWarehousesView',
    adminOnly: true,
    menu: {
      section: SETTINGS,
      title: 'الفروع والمستودعات',
      icon: 'branches',
      translation: 'nav.branchesAndWarehouses',
    },
    refreshNowFor: ['settings', 'inventory'],
    refreshWhenQuietFor: BOOKS,
    refreshesInPlace: true,
  },
  {
    route: 'settings/database',
    title: 'إدارة قاعدة البيانات والنسخ الاحتياطي',
    breadcrumb: 'الإدارة / قاعدة البيانات والنسخ الاحتياطي',
    renderer: 'renderUnifiedDatabaseManagementView',
    adminOnly: true,
    menu: { section: SETTINGS, title: 'إدارة قاعدة البيانات والنسخ الاحتياطي', icon: 'database' },
    hasSubRoutes: true,
    tabs: ['status', 'backup', 'restore', 'migration'],
    defaultTab: 'status',
    switchTab: 'switchUnifiedDatabaseTab',
  },
  {
    route: 'settings/audit',
    title: 'سجل التدقيق والأمان',
    breadcrumb: 'الإدارة / سجل التدقيق',
    renderer: 'renderAuditLogsView',
    adminOnly: true,
    menu: { section: SETTINGS, title: 'سجل التدقيق والعمليات', icon: 'history' },
    refreshWhenQuietFor: 'all',
    refreshesInPlace: true,
  },
  {
    route: 'settings/security',
    title: 'الأمان وحماية العمليات المالية',
    breadcrumb: 'الإدارة / حماية العمليات',
    renderer: 'renderTransactionSecurity',
    adminOnly: true,
    menu: { section: SETTINGS, title: 'الأمان وحماية الحركات', icon: 'lock' },
    refreshNowFor: ['security'],
    refreshesInPlace: true,
  },
  {
    route: 'settings/danger-zone',
    title: 'إعادة ضبط بيانات العمليات',
    breadcrumb: 'الإدارة / منطقة الأمان',
    renderer: 'renderDangerZone',
    adminOnly: true,
    menu: { section: SETTINGS, title: 'إعادة ضبط بيانات العمليات', icon: 'warning' },
  },
  {
    route: 'settings/about',
    title: 'حول النظام والدعم الفني',
    breadcrumb: 'الإدارة / حول النظام والدعم الفني',
    renderer: 'renderAboutAndUpdates',
    menu: { section: SETTINGS, title: 'حول النظام والدعم الفني', icon: 'info' },
    refreshesInPlace: true,
  },
]

/** Whether a change in an audit module affects a screen, and whether the refresh waits for a pause. */
export function refreshTimingOf(screen: Screen | undefined, module = ''): 'NOW' | 'WHEN_QUIET' | undefined {
  const { route = '', refreshNowFor = [route.split('/', 1)[0]], refreshWhenQuietFor = [] } = screen ?? {}
  const name = module.toLowerCase()
  if (refreshNowFor.includes(name)) return 'NOW'
  return refreshWhenQuietFor === 'all' || refreshWhenQuietFor.includes(name) ? 'WHEN_QUIET' : undefined
}

/**
 * Whether an action changes data that every page loads at its start: taxes, decimals, password protection or
 * the fiscal year.
 */
export const affectsEveryPage = (action = ''): boolean =>
  /^UPDATE_(SETTINGS|PROFILE|TX_SECURITY_CONFIG)$|FISCAL_YEAR|ACCOUNTING_PERIOD/.test(action)

/** Whether a change in an audit module may affect the user's rights. */
export const affectsRights = (module = ''): boolean => /^(users|roles)$/i.test(module)

/** The function that draws a screen, or undefined until its script has loaded. */
export function rendererOf({ renderer }: Screen): Renderer | undefined {
  return erpModules[renderer] as Renderer | undefined
}
