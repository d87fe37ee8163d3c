/* The names of the console's screens and of the roles of company users. */

/** Each label with the ids and names under which the role is stored. */
const ROLES: readonly (readonly [label: string, ...keys: string[]])[] = [
  ['مدير الشركة', 'Company Admin', 'company_admin', 'role_company_admin', 'مدير الشركة (Company Admin)'],
  ['المدير العام', 'General Manager', 'role_general_manager'],
  ['المحاسب المالي', 'Accountant', 'role_accountant'],
  ['مسؤول المبيعات', 'Sales', 'role_sales'],
  ['مسؤول المشتريات', 'Purchasing', 'role_purchasing'],
  ['أمين المستودع', 'Warehouse', 'role_warehouse'],
  ['مدير الإنتاج', 'Production', 'role_production'],
  ['مدير المشاريع', 'Project Manager', 'role_project_manager'],
  ['مسؤول الموارد البشرية', 'HR', 'role_hr'],
  ['المراجع الداخلي', 'Auditor', 'role_auditor'],
  ['المسؤول العام', 'SuperAdmin', 'super_admin'],
]

const labels = new Map(ROLES.flatMap(([label, ...keys]) => keys.map((key) => [key, label] as const)))

export const SA_I18N = {
  /** By the part of the address that opens them. */
  modules: {
    overview: 'نظرة عامة',
    companies: 'الشركات والعملاء',
    inquiries: 'استفسارات وطلبات العملاء',
    users: 'مستخدمو المنصة والصلاحيات',
    admins: 'صلاحيات الأدمن',
    audit: 'سجلات التدقيق والعمليات',
    settings: 'الإعدادات',
  },
  /** A role without a label keeps its name. */
  tRole: (role: string | null | undefined): string => labels.get(role ?? '') ?? role ?? '',
}
