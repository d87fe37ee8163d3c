import type { AdminKey } from '../keys.ts'

/**
 * Permissions reserved for the primary administrator. No route checks these keys; the catalogue lists them to
 * show what cannot be granted.
 */
type RestrictedKey = 'admins:manage' | 'settings:manage' | 'backups:manage' | 'audit:reset'

export interface CatalogueEntry {
  key: AdminKey | RestrictedKey
  label: string
  label_ar: string
  description: string
  description_ar: string
  /** Reserved for the primary administrator. */
  is_restricted: boolean
}

export interface CatalogueCategory {
  id: string
  title: string
  title_ar: string
  /** The name of an icon of the web pages. */
  icon: 'company' | 'people' | 'history' | 'mail' | 'shield'
  permissions: CatalogueEntry[]
}

type Texts = [label: string, labelAr: string, description: string, descriptionAr: string]

const entries = (
  texts: Partial<Record<CatalogueEntry['key'], Texts>>,
  is_restricted = false,
): CatalogueEntry[] =>
  Object.entries(texts).map(([key, [label, label_ar, description, description_ar]]) => ({
    key: key as CatalogueEntry['key'],
    label,
    label_ar,
    description,
    description_ar,
    is_restricted,
  }))

export const ADMIN_PERMISSION_CATEGORIES: readonly CatalogueCategory[] = [
  {
    id: 'companies',
    title: 'Companies',
    title_ar: 'الشركات',
    icon: 'company',
    permissions: entries({
      'companies:view_all': [
        'View companies',
        'استعراض الشركات',
        'Opens the list of companies, as far as the administrator reaches them.',
        'فتح قائمة الشركات الواقعة ضمن نطاق وصول المسؤول.',
      ],
      'companies:view_assigned': [
        'View assigned companies',
        'استعراض الشركات المخصصة',
        'Opens the same list for administrators of selected companies.',
        'فتح القائمة نفسها لمن خُصصت له شركات محددة.',
      ],
      'companies:view_details': [
        'View company details',
        'استعراض تفاصيل الشركة',
        'Opens the profile and the figures of one company.',
        'فتح ملف الشركة ومؤشراتها.',
      ],
      'companies:create': [
        'Create companies',
        'إنشاء شركة',
        'Enters a new company. Its owner signs up for it under the same mail address.',
        'تسجيل بيانات شركة جديدة، ثم ينشئ صاحبها حسابه بالبريد الإلكتروني نفسه.',
      ],
      'companies:edit': [
        'Edit companies',
        'تعديل الشركات',
        'Changes the profile of a company, and the accounts and passwords of its users.',
        'تعديل بيانات الشركة وحسابات مستخدميها وكلمات مرورهم.',
      ],
      'companies:suspend': [
        'Suspend companies',
        'إيقاف الشركات',
        'Stops the work of a company and signs its users out.',
        'إيقاف عمل الشركة وتسجيل خروج مستخدميها.',
      ],
      'companies:reactivate': [
        'Reactivate companies',
        'إعادة تفعيل الشركات',
        'Lets a suspended company work again.',
        'السماح لشركة موقوفة بالعمل من جديد.',
      ],
      'companies:delete': [
        'Delete companies',
        'حذف الشركات',
        'Deletes a company with all its data for good, and shows the records of deletions.',
        'حذف الشركة وجميع بياناتها نهائياً، واستعراض سجلات الحذف.',
      ],
    }),
  },
  {
    id: 'users',
    title: 'Company users',
    title_ar: 'مستخدمو الشركات',
    icon: 'people',
    permissions: entries({
      'companies:view_users': [
        'View users',
        'استعراض المستخدمين',
        'Shows the users of companies, their sign-in details and their permissions.',
        'عرض مستخدمي الشركات وبيانات دخولهم وصلاحياتهم.',
      ],
      'companies:manage_users': [
        'Manage users',
        'إدارة المستخدمين',
        'Creates and edits users, and sends new passwords to the workstations of their company.',
        'إضافة المستخدمين وتعديلهم وإرسال كلمات مرور جديدة إلى أجهزة المنشأة.',
      ],
      'users:reset_password': [
        'Reset passwords',
        'إعادة تعيين كلمات المرور',
        'Gives a user a new or a temporary password, also on the workstations of his company.',
        'تعيين كلمة مرور جديدة أو مؤقتة للمستخدم، وعلى أجهزة منشأته أيضاً.',
      ],
      'users:manage': [
        'Issue temporary passwords',
        'إنشاء كلمات مرور مؤقتة',
        'Gives a user a temporary password and nothing else.',
        'إنشاء كلمة مرور مؤقتة للمستخدم دون غيرها من العمليات.',
      ],
    }),
  },
  {
    id: 'audit',
    title: 'Audit log',
    title_ar: 'سجل التدقيق',
    icon: 'history',
    permissions: entries({
      'audit:view_logs': [
        'Read the audit log',
        'قراءة سجل التدقيق',
        'Gives access to the entries. The menu shows the log only together with the key for its menu entry.',
        'الاطلاع على قيود السجل. لا يظهر السجل في القائمة إلا مع صلاحية إظهاره فيها.',
      ],
      'audit:view_system': [
        'Show the audit log in the menu',
        'إظهار سجل التدقيق في القائمة',
        'Shows the menu entry. Its page opens only together with the key to read the log.',
        'إظهار رابط السجل في القائمة. لا تُفتح صفحته إلا مع صلاحية قراءة السجل.',
      ],
    }),
  },
  {
    id: 'inquiries',
    title: 'Customer inquiries',
    title_ar: 'استفسارات العملاء',
    icon: 'mail',
    permissions: entries({
      'inquiries:view': [
        'View inquiries',
        'استعراض الاستفسارات',
        'Opens the inbox of inquiries with its figures.',
        'فتح صندوق الاستفسارات ومؤشراته.',
      ],
      'inquiries:update_status': [
        'Work on inquiries',
        'متابعة الاستفسارات',
        'Changes the status of an inquiry and the notes on it.',
        'تغيير حالة الاستفسار وملاحظات الإدارة عليه.',
      ],
      'inquiries:delete': [
        'Delete inquiries',
        'حذف الاستفسارات',
        'Removes an inquiry for good.',
        'حذف الاستفسار نهائياً.',
      ],
    }),
  },
  {
    id: 'platform',
    title: 'Platform',
    title_ar: 'إدارة المنصة',
    icon: 'shield',
    permissions: entries(
      {
        'admins:manage': [
          'Manage administrators',
          'إدارة المسؤولين',
          'Creates administrators and decides on their keys and companies.',
          'إنشاء المسؤولين وتحديد صلاحياتهم وشركاتهم.',
        ],
        'settings:manage': [
          'Change the platform settings',
          'تعديل إعدادات المنصة',
          'Sets the security and the preferences of the back office.',
          'ضبط أمان لوحة الإدارة المركزية وتفضيلاتها.',
        ],
        'backups:manage': [
          'Back up and restore',
          'النسخ الاحتياطي والاستعادة',
          'Backs up the database, downloads backups and restores them.',
          'إنشاء النسخ الاحتياطية وتنزيلها واستعادتها.',
        ],
        'audit:reset': [
          'Reset the audit log',
          'أرشفة سجل التدقيق وتفريغه',
          'Archives the audit log and begins a new one.',
          'حفظ السجل في أرشيف وبدء سجل جديد.',
        ],
      },
      true,
    ),
  },
]

export const RESTRICTED_ADMIN_PERMISSIONS: readonly CatalogueEntry[] = ADMIN_PERMISSION_CATEGORIES.flatMap(
  ({ permissions }) => permissions,
).filter(({ is_restricted }) => is_restricted)

export const getPermissionCatalog = () => ({
  categories: ADMIN_PERMISSION_CATEGORIES,
  restricted: RESTRICTED_ADMIN_PERMISSIONS,
})

const RESTRICTED_KEYS_SET: ReadonlySet<unknown> = new Set(RESTRICTED_ADMIN_PERMISSIONS.map(({ key }) => key))

/**
 * Removes keys that are reserved for the primary administrator. Keys outside the catalogue stay, but no route
 * requires them, so they grant nothing.
 */
export const grantableKeys = (sent: unknown): string[] =>
  Array.isArray(sent) ? sent.filter((key) => typeof key === 'string' && !RESTRICTED_KEYS_SET.has(key)) : []
