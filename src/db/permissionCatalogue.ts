/**
 * Defines all permissions and system roles. Databases get them from `permissionsData.json`, so run
 * `npm run permissions` after each change, which writes that file.
 */

/** The actions of each module and resource. A permission key consists of all three, joined by dots. */
const ACTIONS = {
  'accounting.journal': 'view create edit delete approve post cancel export print',
  'accounting.account': 'view create edit delete export',
  'accounting.report': 'view export print',
  'accounting.entries': 'view',
  'sales.customer': 'view create edit delete export',
  'sales.quotation': 'view create edit delete approve export print',
  'sales.order': 'view create edit delete approve export print',
  'sales.invoice': 'view create edit delete approve post cancel export print',
  'sales.collection': 'view create edit delete post export',
  'sales.report': 'view',
  'purchasing.supplier': 'view create edit delete export',
  'purchasing.request': 'view create edit delete approve export',
  'purchasing.order': 'view create edit delete approve export print',
  'purchasing.invoice': 'view create edit delete approve post cancel export print',
  'purchasing.bill': 'view',
  inventory: 'view',
  'inventory.product': 'view create edit delete export',
  'inventory.warehouse': 'view create edit delete manage',
  'inventory.receipt': 'view create edit approve post',
  'inventory.transfer': 'view create edit approve post',
  'inventory.count': 'view create edit post',
  'inventory.movement': 'view',
  'inventory.report': 'view',
  'warehouse.document': 'view create',
  'manufacturing.bom': 'view create edit delete approve export print print_list print_details',
  'manufacturing.order': 'view create edit delete approve post cancel export print',
  'manufacturing.production': 'view',
  'manufacturing.consumption': 'view create post',
  'manufacturing.scrap': 'view create post',
  'hr.employee': 'view create edit delete export print',
  'hr.department': 'view create edit delete',
  'hr.position': 'view create edit delete',
  'hr.shift': 'view create edit delete',
  'hr.attendance': 'view create edit post delete export print',
  'hr.leave': 'view create edit approve delete export print',
  'hr.compensation': 'view create edit override delete print',
  'hr.advance': 'view create edit approve override delete print',
  'hr.payroll': 'view create edit approve post print settle reverse',
  'hr.reports': 'view',
  'projects.project': 'view create edit delete',
  'projects.budget': 'view create edit approve',
  company: 'settings',
  'settings.company': 'view edit',
  'settings.users': 'view create edit delete',
  'settings.roles': 'view create edit delete',
} as const

type Words<Text extends string> = Text extends `${infer Word} ${infer Rest}` ? Word | Words<Rest> : Text

/**
 * All existing keys. With this type a guard cannot require a key that does not exist, which only
 * administrators could pass.
 */
export type PermissionKey = {
  [Path in keyof typeof ACTIONS]: `${Path}.${Words<(typeof ACTIONS)[Path]>}`
}[keyof typeof ACTIONS]

export interface Permission {
  /** The permission key, such as `sales.invoice.view`. */
  id: string
  module: string
  resource: string
  action: string
  name: string
  description: string
}

export const PERMISSIONS: readonly Permission[] = Object.entries(ACTIONS).flatMap(([path, actions]) => {
  const [module = '', resource = module] = path.split('.')
  return actions.split(' ').map((action) => ({
    id: `${path}.${action}`,
    module,
    resource,
    action,
    name: `${action.toUpperCase()} ${resource.toUpperCase()} in ${module.toUpperCase()}`,
    description: `Grants permission to ${action} ${resource} within ${module}`,
  }))
})

export interface SystemRole {
  code: string
  name: string
  description: string
  /** Part of the ids of the role's grants. */
  tag: string
  /** The keys that the role has initially. A trailing star matches any ending. */
  keys: readonly string[]
  except?: string
}

export const SYSTEM_ROLES: readonly SystemRole[] = [
  {
    code: 'COMPANY_ADMIN',
    name: 'مدير الشركة (Company Admin)',
    description: 'صلاحيات كاملة لإدارة كافة العمليات وإعدادات الشركة والمستخدمين.',
    tag: 'admin',
    keys: ['*'],
  },
  {
    code: 'GENERAL_MANAGER',
    name: 'المدير العام (General Manager)',
    description: 'صلاحيات تشغيلية وإشرافية كاملة على كافة الأقسام والعمليات.',
    tag: 'gm',
    keys: ['*'],
    except: 'settings.roles*',
  },
  {
    code: 'ACCOUNTANT',
    name: 'المحاسب (Accountant)',
    description: 'إدارة دليل الحسابات وقيود اليومية والتحصيلات والمدفوعات والتقارير المالية.',
    tag: 'acc',
    keys: [
      'accounting.*',
      'sales.customer*',
      'sales.invoice.view*',
      'sales.collection*',
      'purchasing.supplier*',
      'inventory.product.view*',
    ],
  },
  {
    code: 'HR',
    name: 'الموارد البشرية (HR)',
    description: 'إدارة ملفات الموظفين والأقسام والوظائف والإجازات والحضور ومسيرات الرواتب.',
    tag: 'hr',
    keys: ['hr.*'],
  },
  {
    code: 'SALES',
    name: 'المبيعات (Sales)',
    description: 'إدارة العملاء وعروض الأسعار وأوامر البيع وفواتير المبيعات ومتابعة التحصيلات.',
    tag: 'sales',
    keys: ['sales.*', 'inventory.product.view'],
  },
  {
    code: 'PURCHASING',
    name: 'المشتريات (Purchasing)',
    description: 'إدارة الموردين وطلبات وعروض الشراء وأوامر الشراء وفواتير المشتريات.',
    tag: 'purch',
    keys: ['purchasing.*', 'inventory.product.view'],
  },
  {
    code: 'WAREHOUSE',
    name: 'المستودعات (Warehouse)',
    description: 'إدارة أرصدة المخزون وحركات الإضافة والصرف والتحويلات والجرد الدوري.',
    tag: 'wh',
    keys: ['inventory.*', 'warehouse.*', 'purchasing.order.view', 'manufacturing.order.view'],
  },
  {
    code: 'PRODUCTION',
    name: 'الإنتاج والتصنيع (Production)',
    description: 'إدارة قوائم المواد (BOM) والوصفات وأوامر الإنتاج واستهلاك الخامات والهالك.',
    tag: 'prod',
    keys: ['manufacturing.*', 'inventory.product.view'],
  },
  {
    code: 'PROJECT_MANAGER',
    name: 'مدير المشروعات (Project Manager)',
    description: 'إدارة المشروعات والميزانيات التقديرية والتكاليف والربحية ومتابعة الإنجاز.',
    tag: 'pm',
    keys: ['projects.*', 'purchasing.*', 'hr.employee.view*'],
  },
  {
    code: 'AUDITOR',
    name: 'المراجع الداخلي (Auditor)',
    description: 'مراجعة قيود اليومية وميزان المراجعة والتدقيق والرقابة المالية وسجلات العمليات.',
    tag: 'audit',
    keys: ['accounting.*', 'reports.*', 'settings.company.view*'],
  },
]

function holdsKey({ keys, except }: SystemRole, key: string): boolean {
  return keys.some((pattern) => matches(pattern, key)) && !(except && matches(except, key))
}

function matches(pattern: string, key: string): boolean {
  return pattern.endsWith('*') ? key.startsWith(pattern.slice(0, -1)) : key === pattern
}

/** The rows that every new database starts with. */
export interface PermissionsData {
  permissions: readonly Permission[]
  roles: readonly RoleRow[]
  rolePermissions: readonly { id: string; role_id: string; permission_id: string }[]
}

interface RoleRow {
  id: string
  company_id: null
  name: string
  code: string
  description: string
  is_system: 1
}

export const roleRow = ({ code, name, description }: SystemRole): RoleRow => ({
  id: `role_${code.toLowerCase()}`,
  company_id: null,
  name,
  code,
  description,
  is_system: 1,
})

/** The initial grants of the system roles for these keys. */
export function grantsOn(keys: readonly string[]): PermissionsData['rolePermissions'] {
  return SYSTEM_ROLES.flatMap((role) =>
    keys
      .filter((key) => holdsKey(role, key))
      .map((key) => ({ id: `rp_${role.tag}_${key}`, role_id: roleRow(role).id, permission_id: key })),
  )
}

export const permissionsData = (): PermissionsData => ({
  permissions: PERMISSIONS,
  roles: SYSTEM_ROLES.map(roleRow),
  rolePermissions: grantsOn(PERMISSIONS.map(({ id }) => id)),
})
