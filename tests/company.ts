// Whoever names these people is about to write to the database, which must not be the one with the real books.
if (!process.env.QORVELIUM_HOME)
  throw new Error('Tests need a home of their own and a prepared company: run them with "npm test FILE".')

/** The companies and people that every test finds in its database. */
export const COMPANY = 'comp_nile'
export const OTHER_COMPANY = 'comp_delta'

/**
 * The day on which tests take place, whatever day it is: for services, for requests and in pages. It lies in the middle of
 * a month and of a quarter, and so days around it can be named as they are.
 */
export const TODAY = '2026-03-15'

export const PASSWORD = 'Nile-2026'

/** The administrator of the company: passes every guard. */
export const ADMIN = 'user_nile_admin'
/** Holds the role "SALES" and nothing else. */
export const CLERK = 'user_nile_clerk'
export const OTHER_ADMIN = 'user_delta_admin'
export const PLATFORM_ADMIN = 'user_superadmin'
