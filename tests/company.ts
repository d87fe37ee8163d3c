/** The companies and people that every test finds in its database. */
export const COMPANY = 'comp_nile'
export const OTHER_COMPANY = 'comp_delta'

export const PASSWORD = 'Nile-2026'

/** The administrator of the company: passes every guard. */
export const ADMIN = 'user_nile_admin'
/** Holds the role "SALES" and nothing else. */
export const CLERK = 'user_nile_clerk'
export const OTHER_ADMIN = 'user_delta_admin'
export const PLATFORM_ADMIN = 'user_superadmin'
