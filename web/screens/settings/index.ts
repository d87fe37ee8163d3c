/** Loads the settings screens: company, branches, users, roles, security, audit log, data and support. */
import './audit/screen.ts'
import './branches.ts'
import './company/screen.ts'
import './roles/screen.ts'
import './security.ts'
import './support/about.ts'
import './support/modal.ts'
import './users/screen.ts'
