/** The administration: the company, its places and people, what they may do, and help. */
import './audit/screen.ts'
import './branches.ts'
import './company/screen.ts'
import './roles/screen.ts'
import './security.ts'
import './support/about.ts'
import './support/modal.ts'
import './users/screen.ts'
