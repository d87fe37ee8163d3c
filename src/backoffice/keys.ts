/**
 * The permissions that administrators of the platform can be granted. Routes of the back office require them
 * by `keys`.
 */
export const ADMIN_KEYS = [
  'companies:view_all',
  'companies:view_assigned',
  'companies:view_details',
  'companies:create',
  'companies:edit',
  'companies:suspend',
  'companies:reactivate',
  'companies:delete',
  'companies:view_users',
  'companies:manage_users',
  'users:reset_password',
  'users:manage',
  'audit:view_logs',
  'audit:view_system',
  'inquiries:view',
  'inquiries:update_status',
  'inquiries:delete',
] as const

export type AdminKey = (typeof ADMIN_KEYS)[number]
