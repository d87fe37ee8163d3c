/** Who is calling: what a login session resolves to, for every request and in the answer of GET /api/auth/me. */
export interface SessionDetails {
  user: SessionUser
  company: Company | null
  roles: Role[]
  /** The keys that guards test. */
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
  /** Rights and scope in the back office, for its administrators only. */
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

/** A session that still exists although its account has been switched off. */
export interface DisabledSession {
  disabled: true
  message: string
}
