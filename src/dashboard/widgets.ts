import { hasRoleOrKey, type Rights } from '../../core/permissions.ts'
import type { PermissionKey } from '../db/permissionCatalogue.ts'
import type { FiscalFigures } from './figures.ts'

type Bilingual = readonly [arabic: string, english: string]

export interface Widget {
  id: string
  category: 'sales' | 'inventory' | 'accounting' | 'manufacturing'
  titleAr: string
  titleEn: string
  icon: string
  type: 'kpi_money' | 'kpi_count'
  /** The noun after a count. */
  unit?: string
  unitEn?: string
  /** Any one of these rights or roles is enough. General managers see every widget. */
  requiredPermissions: readonly PermissionKey[]
  allowedRoles: readonly string[]
  compute: (figures: FiscalFigures) => number
  /** The subtitle for a value above zero, and the one for any other value if it differs. */
  subtitles: readonly [some: Bilingual, none?: Bilingual]
  /**
   * Whether balances, stock or unpaid invoices of earlier years are missing from the value, and the subtitle
   * that says so instead of the usual one.
   */
  priorYearNotice?: readonly [isAny: (figures: FiscalFigures) => boolean, words: Bilingual]
  isPositive: (value: number) => boolean
  warns?: true
}

export interface WidgetData {
  value: number
  subtitleAr: string
  subtitleEn: string
  isPositive: boolean
  alertLevel?: 'warning' | 'safe'
}

const NOT_BROUGHT_FORWARD: Bilingual = [
  'أرصدة السنة السابقة لم تُدخل إلى هذه السنة بعد',
  'Last year has not been brought forward yet',
]

const isAboveZero = (value: number) => value > 0
const isZero = (value: number) => value === 0
const isNeverGood = () => false
const isNotNegative = (value: number) => value >= 0

/** In the default order of the dashboard. */
export const WIDGET_CATALOG: readonly Widget[] = [
  {
    id: 'sales_revenue',
    category: 'sales',
    titleAr: 'إيرادات المبيعات (السنة المالية)',
    titleEn: 'Sales Revenue (Fiscal Year)',
    icon: '📈',
    type: 'kpi_money',
    requiredPermissions: ['sales.invoice.view', 'sales.report.view', 'accounting.report.view'],
    allowedRoles: ['SALES'],
    compute: ({ revenue }) => revenue(),
    subtitles: [
      ['محسوبة من الفواتير المرحلة والمسددة', 'From posted and paid invoices'],
      ['لا توجد مبيعات مرحلة في هذه الفترة', 'No posted sales in this period'],
    ],
    isPositive: isAboveZero,
  },
  {
    id: 'sales_receivables',
    category: 'sales',
    titleAr: 'الذمم المدينة (مستحقات العملاء)',
    titleEn: 'Accounts Receivable',
    icon: '💳',
    type: 'kpi_money',
    requiredPermissions: ['sales.invoice.view', 'sales.customer.view', 'accounting.report.view'],
    allowedRoles: ['SALES', 'ACCOUNTANT'],
    compute: ({ receivables }) => receivables(),
    subtitles: [
      ['أرصدة فواتير مستحقة التحصيل', 'Outstanding customer balances'],
      ['أرصدة العملاء مسددة بالكامل', 'All customer accounts settled'],
    ],
    priorYearNotice: [(figures) => figures.lacksCustomerBalances(), NOT_BROUGHT_FORWARD],
    isPositive: isNeverGood,
  },
  {
    id: 'sales_pending_invoices',
    category: 'sales',
    titleAr: 'فواتير المبيعات غير المسددة',
    titleEn: 'Pending Sales Invoices',
    icon: '🛍️',
    type: 'kpi_count',
    unit: 'فاتورة',
    unitEn: 'invoices',
    requiredPermissions: ['sales.order.view', 'sales.invoice.view'],
    allowedRoles: ['SALES'],
    compute: ({ unpaidInvoices }) => unpaidInvoices(),
    subtitles: [
      ['فواتير مرحلة بانتظار استكمال السداد', 'Invoices awaiting full payment'],
      ['كافة الفواتير مسددة بالكامل', 'All invoices fully settled'],
    ],
    priorYearNotice: [
      (figures) => figures.hasOlderUnpaidInvoices(),
      ['بقيت فواتير غير مسددة من سنوات سابقة', 'Invoices of earlier years await payment'],
    ],
    isPositive: isZero,
  },
  {
    id: 'warehouse_valuation',
    category: 'inventory',
    titleAr: 'تقييم المخزون الإجمالي',
    titleEn: 'Total Inventory Valuation',
    icon: '📦',
    type: 'kpi_money',
    requiredPermissions: ['inventory.product.view', 'inventory.report.view', 'warehouse.document.view'],
    allowedRoles: ['WAREHOUSE', 'AUDITOR'],
    compute: ({ stockValue }) => stockValue(),
    subtitles: [
      ['إجمالي كميات الأصناف × سعر التكلفة', 'Total stock quantity x cost price'],
      ['المخزون خالي حالياً', 'Inventory currently empty'],
    ],
    priorYearNotice: [
      (figures) => figures.lacksGoods(),
      ['بضاعة السنة السابقة لم تُدخل إلى هذه السنة بعد', 'Goods of last year have not been brought in yet'],
    ],
    isPositive: isAboveZero,
  },
  {
    id: 'warehouse_low_stock',
    category: 'inventory',
    titleAr: 'تنبيهات الأصناف المنخفضة',
    titleEn: 'Low Stock Alerts',
    icon: '⚠️',
    type: 'kpi_count',
    unit: 'صنف',
    unitEn: 'items',
    requiredPermissions: ['inventory.product.view', 'warehouse.document.view'],
    allowedRoles: ['WAREHOUSE', 'PURCHASING'],
    compute: ({ lowProducts }) => lowProducts(),
    subtitles: [
      ['أصناف بلغت حد إعادة الطلب الأدنى أو نفدت', 'Items below reorder point or out of stock'],
      ['مستويات المخزون كافية وآمنة', 'Stock levels within safe range'],
    ],
    isPositive: isZero,
    warns: true,
  },
  {
    id: 'warehouse_pending_docs',
    category: 'inventory',
    titleAr: 'سندات المستودعات المعلقة',
    titleEn: 'Pending Warehouse Documents',
    icon: '📑',
    type: 'kpi_count',
    unit: 'سند',
    unitEn: 'docs',
    requiredPermissions: ['warehouse.document.view', 'inventory.movement.view'],
    allowedRoles: ['WAREHOUSE'],
    compute: ({ pendingDocuments }) => pendingDocuments(),
    subtitles: [
      ['سندات استلام وصرف بانتظار الترحيل', 'Receipt/issue documents awaiting posting'],
      ['كافة السندات مرحلة', 'All documents posted'],
    ],
    isPositive: isZero,
  },
  {
    id: 'accounting_cash_on_hand',
    category: 'accounting',
    titleAr: 'النقدية بالصناديق والخزن',
    titleEn: 'Cash on Hand',
    icon: '💵',
    type: 'kpi_money',
    requiredPermissions: ['accounting.journal.view', 'accounting.report.view'],
    allowedRoles: ['ACCOUNTANT', 'AUDITOR'],
    compute: ({ cash }) => cash(),
    subtitles: [['رصيد حسابات الخزينة بالدليل المحاسبي', 'Cash accounts ledger balance']],
    isPositive: isNotNegative,
  },
  {
    id: 'accounting_bank_balances',
    category: 'accounting',
    titleAr: 'الأرصدة البنكية المعتمدة',
    titleEn: 'Bank Accounts Balance',
    icon: '🏦',
    type: 'kpi_money',
    requiredPermissions: ['accounting.journal.view', 'accounting.report.view'],
    allowedRoles: ['ACCOUNTANT', 'AUDITOR'],
    compute: ({ bank }) => bank(),
    subtitles: [['رصيد الحسابات البنكية بالدفتر', 'Ledger bank accounts total']],
    isPositive: isNotNegative,
  },
  {
    id: 'accounting_payables',
    category: 'accounting',
    titleAr: 'الذمم الدائنة (مستحقات الموردين)',
    titleEn: 'Accounts Payable',
    icon: '🛒',
    type: 'kpi_money',
    requiredPermissions: ['purchasing.bill.view', 'accounting.report.view', 'purchasing.supplier.view'],
    allowedRoles: ['ACCOUNTANT', 'PURCHASING'],
    compute: ({ payables }) => payables(),
    subtitles: [
      ['التزامات شراء مستحقة السداد', 'Outstanding supplier balances'],
      ['لا توجد مستحقات معلقة للموردين', 'All supplier accounts settled'],
    ],
    priorYearNotice: [(figures) => figures.lacksSupplierBalances(), NOT_BROUGHT_FORWARD],
    isPositive: isNeverGood,
  },
  {
    id: 'accounting_operating_expenses',
    category: 'accounting',
    titleAr: 'المصروفات التشغيلية (السنة المالية)',
    titleEn: 'Operating Expenses (Fiscal Year)',
    icon: '📉',
    type: 'kpi_money',
    requiredPermissions: ['accounting.journal.view', 'accounting.report.view'],
    allowedRoles: ['ACCOUNTANT'],
    compute: ({ expenses }) => expenses(),
    subtitles: [
      ['إجمالي قيود وسندات الصرف', 'Total operating expenses recorded'],
      ['لا توجد مصروفات مسجلة في هذه الفترة', 'No expenses recorded in this period'],
    ],
    isPositive: isNeverGood,
  },
  {
    id: 'accounting_unposted_vouchers',
    category: 'accounting',
    titleAr: 'قيود اليومية غير المرحلة',
    titleEn: 'Unposted Journal Vouchers',
    icon: '📝',
    type: 'kpi_count',
    unit: 'قيد',
    unitEn: 'entries',
    requiredPermissions: ['accounting.journal.view', 'accounting.journal.post'],
    allowedRoles: ['ACCOUNTANT'],
    compute: ({ draftEntries }) => draftEntries(),
    subtitles: [
      ['قيود يومية بانتظار المراجعة والترحيل', 'Draft journal entries awaiting posting'],
      ['كافة القيود مرحلة ومعتمدة', 'All vouchers posted'],
    ],
    isPositive: isZero,
    warns: true,
  },
  {
    id: 'manufacturing_work_orders',
    category: 'manufacturing',
    titleAr: 'أوامر الإنتاج والتصنيع النشطة',
    titleEn: 'Active Production Orders',
    icon: '🏭',
    type: 'kpi_count',
    unit: 'أمر',
    unitEn: 'orders',
    requiredPermissions: ['manufacturing.order.view'],
    allowedRoles: ['PRODUCTION'],
    compute: ({ activeOrders }) => activeOrders(),
    subtitles: [
      ['أوامر تشغيل قيد التنفيذ بالمصنع', 'Work orders currently in production'],
      ['لا توجد أوامر إنتاج جارية', 'No active work orders'],
    ],
    isPositive: isAboveZero,
  },
  {
    id: 'manufacturing_wip_balance',
    category: 'manufacturing',
    titleAr: 'رصيد الإنتاج تحت التشغيل (WIP)',
    titleEn: 'Work in Progress (WIP) Balance',
    icon: '⚙️',
    type: 'kpi_money',
    requiredPermissions: ['manufacturing.order.view', 'accounting.report.view'],
    allowedRoles: ['PRODUCTION', 'ACCOUNTANT'],
    compute: ({ workInProgress }) => workInProgress(),
    subtitles: [
      ['تكاليف الخامات والعمالة قيد المعالجة (حـ/1250)', 'Materials and labor in process (Acc 1250)'],
    ],
    isPositive: isAboveZero,
  },
]

export const canUserAccessWidget = (viewer: Rights, widget: Widget): boolean =>
  hasRoleOrKey(viewer, ['GENERAL_MANAGER', ...widget.allowedRoles], widget.requiredPermissions)

/** Widgets whose figures the monthly chart contains. The chart requires the right to see all of them. */
export const CHART_WIDGETS = WIDGET_CATALOG.filter(({ id }) =>
  /^(sales_revenue|accounting_operating_expenses)$/.test(id),
)

export function computeWidget(widget: Widget, figures: FiscalFigures): WidgetData {
  const { subtitles, isPositive, warns } = widget
  const value = widget.compute(figures)
  const notice = widget.priorYearNotice?.[0](figures) ? widget.priorYearNotice[1] : undefined
  const words = notice ?? (isAboveZero(value) ? subtitles[0] : subtitles[1])
  const [subtitleAr, subtitleEn] = words ?? subtitles[0]
  const data = { value, subtitleAr, subtitleEn, isPositive: !notice && isPositive(value) }
  return warns ? { ...data, alertLevel: isAboveZero(value) ? 'warning' : 'safe' } : data
}
