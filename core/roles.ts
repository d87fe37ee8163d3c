export interface Label {
  ar: string
  en: string
}

type Labels = Readonly<Record<string, Label>>

function labels(texts: Readonly<Record<string, [ar: string, en: string]>>): Labels {
  return Object.fromEntries(Object.entries(texts).map(([key, [ar, en]]) => [key, { ar, en }]))
}

/** Names of the resources in permission keys, such as `invoice` in `sales.invoice.view`. */
export const ROLE_MATRIX_RESOURCES: Labels = labels({
  account: ['الحساب', 'Account'],
  entries: ['القيود المحاسبية', 'Entries'],
  journal: ['قيود اليومية', 'Journal'],
  reports: ['التقارير', 'Reports'],
  report: ['التقارير', 'Report'],
  attendance: ['الحضور والانصراف', 'Attendance'],
  department: ['الأقسام الإدارية', 'Department'],
  employee: ['الموظفون', 'Employee'],
  leave: ['الإجازات', 'Leave'],
  position: ['الوظائف', 'Position'],
  shift: ['الورديات', 'Shift'],
  count: ['الجرد والتسويات', 'Stock Count'],
  inventory: ['أرصدة المخزون', 'Inventory'],
  movement: ['حركات المخزون', 'Stock Moves'],
  document: ['سندات المخازن', 'Warehouse Documents'],
  product: ['الأصناف والمنتجات', 'Product'],
  receipt: ['سندات الإضافة/الصرف', 'Stock Receipts'],
  transfer: ['التحويلات المخزنية', 'Stock Transfers'],
  warehouse: ['المستودعات', 'Warehouse'],
  bom: ['قوائم المواد (BOM)', 'BOM'],
  consumption: ['صرف المواد الخام', 'Material Consumption'],
  order: ['أوامر العمليات', 'Order'],
  production: ['الإنتاج', 'Production'],
  scrap: ['الهالك والتالف', 'Scrap'],
  budget: ['الموازنات التقديرية', 'Budget'],
  project: ['المشروعات', 'Project'],
  invoice: ['الفواتير والقيود', 'Invoice'],
  bill: ['مستحقات فواتير الشراء', 'Bill'],
  request: ['طلبات الشراء', 'Purchase Requests'],
  supplier: ['الموردون', 'Supplier'],
  collection: ['المقبوضات وسندات التحصيل', 'Collection'],
  customer: ['العملاء', 'Customer'],
  quotation: ['عروض الأسعار', 'Quotation'],
  company: ['بيانات الشركة', 'Company'],
  roles: ['الأدوار والمجموعات', 'Roles'],
  users: ['المستخدمون', 'Users'],
})

/** Short names of the system roles, by role id. */
export const SYSTEM_ROLE_DISPLAY: Labels = labels({
  role_company_admin: ['مدير الشركة', 'Company Admin'],
  role_general_manager: ['المدير العام', 'General Manager'],
  role_accountant: ['المحاسب', 'Accountant'],
  role_hr: ['الموارد البشرية', 'HR'],
  role_sales: ['المبيعات', 'Sales'],
  role_purchasing: ['المشتريات', 'Purchasing'],
  role_warehouse: ['مسؤول المستودع', 'Warehouse'],
  role_production: ['التصنيع', 'Production'],
  role_project_manager: ['مدير المشروعات', 'Project Manager'],
  role_auditor: ['المراجع الداخلي', 'Auditor'],
})

/**
 * The name of a role in both languages. A stored name may end with the English one in brackets: "المحاسب
 * (Accountant)".
 */
export function roleLabel({ id, name }: { id: string; name: string }): Label {
  const systemLabel = SYSTEM_ROLE_DISPLAY[id]
  if (systemLabel) return systemLabel
  const [, ar = name, en = name] = /^([^(]+)\((.+)\)$/.exec(name) ?? []
  return { ar: ar.trim(), en: en.trim() }
}
