import { centralDb } from '../../db/connections.ts'
import type { Permission } from '../../db/permissionCatalogue.ts'
import type { PlatformUserDetails } from './directory.ts'
import { fileOf } from './userStatus.ts'

export interface ModulePermissionGroup {
  module: string
  nameAr: string
  total: number
  grantedCount: number
  restrictedCount: number
  granted: GroupedPermission[]
  restricted: GroupedPermission[]
}

type GroupedPermission = Pick<Permission, 'id' | 'action' | 'resource' | 'name'>

const MODULE_NAMES: Readonly<Record<string, string>> = {
  accounting: 'المحاسبة والمالية',
  sales: 'المبيعات والعملاء',
  purchasing: 'المشتريات والموردين',
  inventory: 'المستودعات والمخزون',
  manufacturing: 'الإنتاج والتصنيع',
  hr: 'الموارد البشرية والرواتب',
  projects: 'إدارة المشروعات',
  settings: 'إعدادات النظام والتهيئة',
  company: 'بيانات الشركة',
  warehouse: 'سندات المخازن',
}

export function getUserPermissions(user: PlatformUserDetails) {
  const catalogue = centralDb.all<Permission>(
    'SELECT id, module, resource, action, name FROM permissions ORDER BY module, resource, action',
  )
  const granted = user.is_super_admin ? new Set(catalogue.map(({ id }) => id)) : keysOfRole(user)
  return {
    user: describe(user),
    totalPermissions: catalogue.length,
    grantedPermissionsCount: granted.size,
    modules: [...Map.groupBy(catalogue, ({ module }) => module)].map(([module, permissions]) =>
      groupOf(module, permissions, granted),
    ),
  }
}

export type UserPermissionBreakdown = ReturnType<typeof getUserPermissions>

function keysOfRole({ company_id, role_id }: PlatformUserDetails): Set<string> {
  const rows = fileOf(company_id).all<{ id: string }>(
    'SELECT permission_id AS id FROM role_permissions WHERE role_id = ?',
    role_id,
  )
  return new Set(rows.map(({ id }) => id))
}

function groupOf(
  module: string,
  permissions: readonly Permission[],
  keys: ReadonlySet<string>,
): ModulePermissionGroup {
  const listed = (isGranted: boolean): GroupedPermission[] =>
    permissions
      .filter(({ id }) => keys.has(id) === isGranted)
      .map(({ id, action, resource, name }) => ({ id, action, resource, name }))
  const granted = listed(true)
  const restricted = listed(false)
  return {
    module,
    nameAr: MODULE_NAMES[module] ?? module,
    total: permissions.length,
    grantedCount: granted.length,
    restrictedCount: restricted.length,
    granted,
    restricted,
  }
}

function describe(user: PlatformUserDetails) {
  const { id, name, username, email, phone, status, company_id, role_id, last_login_at, created_at } = user
  const [withoutRole, codeWithoutRole] = user.is_super_admin
    ? ['مسؤول النظام العام (Super Admin)', 'SUPER_ADMIN']
    : ['بدون دور محدد', 'NO_ROLE']
  const role = fileOf(company_id).get<{ description: string | null }>(
    'SELECT description FROM roles WHERE id = ?',
    role_id,
  )
  return {
    id,
    name,
    username,
    email,
    phone,
    status,
    company_id,
    company_name: company_id ? user.company_name : 'غير مرتبط بشركة (حساب منصة مركزي)',
    role_id,
    role_name: role_id ? user.role_name : withoutRole,
    role_code: role_id ? user.role_code : codeWithoutRole,
    role_description: role?.description ?? null,
    is_super_admin: Boolean(user.is_super_admin),
    last_login_at,
    created_at,
  }
}
