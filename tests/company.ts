// Whoever names these people is about to write to the database, which must not be the one with the real books.
if (!process.env.QORVELIUM_HOME)
  throw new Error('Tests need a home of their own and a prepared company: run them with "npm test FILE".')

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
