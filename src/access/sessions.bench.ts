import Database from 'better-sqlite3'
import { compare } from '../../tests/bench.ts'
import { ADMIN, CLERK } from '../../tests/company.ts'
import { tokenOf } from '../../tests/users.ts'
import { db } from '../db/connections.ts'
import { getSession } from './sessions.ts'

const bare = new Database(db.getActivePath())
const user = bare.prepare('SELECT u.* FROM sessions s JOIN users u ON u.id = s.user_id WHERE s.token = ?')
const company = bare.prepare('SELECT * FROM companies WHERE id = ?')

for (const [name, id] of Object.entries({ 'a clerk': CLERK, 'an administrator': ADMIN })) {
  const token = tokenOf(id)
  const companyId = (user.get(token) as { company_id: string }).company_id
  compare(
    `getSession for ${name}`,
    () => getSession(token),
    () => {
      user.get(token)
      company.get(companyId)
    },
    2.5,
  )
}
