/** The signed-in user of a request. GET /api/auth/me returns it as it is. */
export interface SessionDetails {
  user: SessionUser
  company: Company | null
  roles: Role[]
  /** The permission keys that guards test. */
  permissions: string[]
}

export interface SessionUser {
  id: string
  company_id: string | null
  name: string
  username: string | null
  email: string | null
  phone: string | null
  avatar: string | null
  status: string
  is_super_admin: number
  is_primary_super_admin: number
  company_access_scope: string | null
  last_login_at: string | null
  created_at: string
  roles: Role[]
  permissions: string[]
  /** Permissions and companies in the back office. Only platform administrators have them. */
  admin_permissions?: string[]
  assigned_company_ids?: string[]
}

export interface Role {
  id: string
  name: string
  code: string
  description: string | null
  is_system: number
}

export interface Company {
  id: string
  name: string
  legal_name: string | null
  slug: string | null
  email: string | null
  phone: string | null
  address: string | null
  tax_number: string | null
  company_type: string | null
  country: string | null
  currency: string | null
  timezone: string | null
  logo: string | null
  status: string
}

/** A session that still exists although its account was disabled. */
export interface DisabledSession {
  disabled: true
  message: string
}
