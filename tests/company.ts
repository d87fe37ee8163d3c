// Test files import this module before they write to the database. Without a home folder of their own, they
// could write to real books.
if (!process.env.QORVELIUM_HOME)
  throw new Error(
    'Tests need their own home folder and the prepared database: run them with "npm test FILE".',
  )

/** The companies and users of the prepared test database. */
export const COMPANY = 'comp_nile'
export const OTHER_COMPANY = 'comp_delta'

/**
 * The date on which tests take place, for services, requests and pages. It lies in the middle of a month and
 * of a quarter, so that tests can use the days around it.
 */
export const TODAY = '2026-03-15'

export const PASSWORD = 'Nile-2026'

/** The company's administrator, who has all rights. */
export const ADMIN = 'user_nile_admin'
/** Has only the role "SALES". */
export const CLERK = 'user_nile_clerk'
export const OTHER_ADMIN = 'user_delta_admin'
export const PLATFORM_ADMIN = 'user_superadmin'
