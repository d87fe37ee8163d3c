/** The page at /super-admin: the console of the platform's administrators. Each import adds screens. */
import '../backoffice/audit/index.ts'
import '../backoffice/companies/index.ts'
import '../backoffice/inquiries/index.ts'
import '../backoffice/people/index.ts'
import '../backoffice/settings/index.ts'
import { openConsole } from '../backoffice/frame/start.ts'

openConsole()
