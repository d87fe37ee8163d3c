/**
 * Creates the database that tests start from. It has two companies, so that tests can detect access to the
 * wrong one.
 */
import { hashPassword } from '../src/access/passwords.ts'
import { settings } from '../src/company/settings.ts'
import { initDatabase } from '../src/db/bootstrap.ts'
import { closeDatabase, db } from '../src/db/connections.ts'
import { insertRow } from '../src/db/rows.ts'
import { runSeed } from '../src/db/seed.ts'
import { ADMIN, CLERK, COMPANY, OTHER_ADMIN, OTHER_COMPANY, PASSWORD } from './company.ts'
import './quietDatabase.ts'

process.env.QORVELIUM_SUPERADMIN_EMAIL = 'platform@example.com'
process.env.QORVELIUM_SUPERADMIN_PASSWORD = PASSWORD

initDatabase()
runSeed()

const password_hash = hashPassword(PASSWORD)

function addCompany(id: string, name: string, slug: string): void {
  insertRow('companies', {
    id,
    name,
    slug,
    email: `info@${slug}.example.com`,
    country: 'Egypt',
    currency: 'EGP',
    timezone: 'Africa/Cairo',
    status: 'ACTIVE',
  })
  insertRow('branches', {
    id: `branch_${slug}`,
    company_id: id,
    code: 'BR-001',
    name: 'الفرع الرئيسي',
    is_main: 1,
  })
}

function addUser(id: string, company_id: string, username: string, name: string, role: string): void {
  const email = `${username}@${company_id}.example.com`
  insertRow('users', {
    id,
    company_id,
    name,
    username,
    email,
    password_hash,
    status: 'ACTIVE',
  })
  insertRow('user_roles', { id: `ur_${id}`, user_id: id, role_id: `role_${role}` })
}

db.transaction(() => {
  addCompany(COMPANY, 'شركة النيل للتجارة والتوزيع', 'nile')
  addCompany(OTHER_COMPANY, 'مؤسسة الدلتا للمقاولات', 'delta')
  // The installation belongs to this company. The other one has signed up.
  settings.write(COMPANY, 'setup_completed', 'true', 'system')
  addUser(ADMIN, COMPANY, 'admin', 'سلمى عبد الرحمن', 'company_admin')
  addUser(CLERK, COMPANY, 'clerk', 'كريم منصور', 'sales')
  addUser(OTHER_ADMIN, OTHER_COMPANY, 'admin', 'هالة فؤاد', 'company_admin')
})
closeDatabase()
