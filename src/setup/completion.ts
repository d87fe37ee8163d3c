import { copySession, healTenantToCentral } from '../access/companyCopies.ts'
import { openSession } from '../access/sessions.ts'
import { recordSignIn } from '../access/signIn.ts'
import type { Company, SessionUser } from '../access/types.ts'
import { db } from '../db/connections.ts'
import { folderOf } from '../db/dataLocation.ts'
import { markConfigured } from './configuration.ts'
import type { Caller } from './requests.ts'

type Administrator = Pick<SessionUser, 'id' | 'company_id' | 'name' | 'username' | 'email' | 'is_super_admin'>

/**
 * Signs in the administrator who has set up the company that is now open, and makes the next start open its folder. The
 * company is copied into the platform file last, because until then the server may have to return to that file.
 */
export function completeSetup(
  { company, administrator }: { company: Company; administrator: Administrator },
  caller: Caller,
) {
  const dataPath = folderOf(db.getActivePath())
  const session = openSession({ user: administrator, days: 30, ...caller })
  recordSignIn({ file: db, row: administrator })
  // A platform administrator may open the folder of the vendor's customers, and none of them owns the server.
  markConfigured(company, { dataPath, isOwner: !administrator.is_super_admin })
  healTenantToCentral(company.id)
  copySession(session.token)
  const { id, name, email, currency, status } = company
  return {
    ...session,
    dataPath,
    user: {
      id: administrator.id,
      name: administrator.name,
      email: administrator.email || email,
      username: administrator.username || 'admin',
    },
    company: { id, name, email, currency, status },
  }
}
