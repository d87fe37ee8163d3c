import { randomBytes } from 'node:crypto'
import { hashPassword } from '../access/passwords.ts'
import { settings } from '../company/settings.ts'
import { db } from './connections.ts'
import { upsertRow } from './rows.ts'
import { runSystemSeed } from './seed.ts'

const COMPANY = 'company_tavrel'
const MAIL_DOMAIN = 'tavrel.example'
const MAIL = `info@${MAIL_DOMAIN}`

const BRANCHES = [
  {
    id: 'branch_cairo',
    code: 'BR-01',
    name: 'المركز الرئيسي وصالة العرض - القاهرة',
    address: '12 شارع النيل، القاهرة',
    phone: '+20 2 5550 0101',
    is_main: 1,
  },
  {
    id: 'branch_alex',
    code: 'BR-02',
    name: 'مصنع الإسكندرية',
    address: 'المنطقة الصناعية، برج العرب، الإسكندرية',
    phone: '+20 3 5550 0102',
    is_main: 0,
  },
]

const WAREHOUSES = [
  {
    id: 'wh_cairo_fg',
    code: 'WH-FG01',
    branch_id: 'branch_cairo',
    name: 'مخزن المنتجات التامة',
    is_default: 1,
  },
  {
    id: 'wh_alex_rm',
    code: 'WH-RM01',
    branch_id: 'branch_alex',
    name: 'مخزن الخامات والكيماويات',
    is_default: 0,
  },
  {
    id: 'wh_alex_scrap',
    code: 'WH-SC01',
    branch_id: 'branch_alex',
    name: 'مخزن المخلفات الصناعية',
    is_default: 0,
  },
]

/** The demo users, each with one of the system roles. */
const USERS = [
  { id: 'user_admin', username: 'admin', name: 'نادية شوقي (Company Admin)', role: 'company_admin' },
  { id: 'user_gm', username: 'manager', name: 'طارق حسني (General Manager)', role: 'general_manager' },
  { id: 'user_accountant', username: 'accountant', name: 'منى فهمي (Chief Accountant)', role: 'accountant' },
  { id: 'user_sales', username: 'sales', name: 'عمرو صبري (Sales Director)', role: 'sales' },
  { id: 'user_hr', username: 'hr', name: 'هبة لطفي (HR Specialist)', role: 'hr' },
  { id: 'user_warehouse', username: 'warehouse', name: 'سامح رزق (Logistics Supervisor)', role: 'warehouse' },
  {
    id: 'user_production',
    username: 'production',
    name: 'ياسر نصار (Production Engineer)',
    role: 'production',
  },
]

/**
 * Creates a demo company with users, branches and warehouses, and returns its id. On a second run, data
 * entered since is kept. The users' password is `QORVELIUM_DEMO_PASSWORD` or a random one, which is printed.
 */
export function runDemoSeed(force = false): string {
  const { QORVELIUM_DEMO_PASSWORD: chosen } = process.env
  const password = chosen || randomBytes(9).toString('base64url')
  runSystemSeed(force)

  const isNew = !db.get('SELECT 1 FROM companies WHERE id = ?', COMPANY)
  upsertRow('companies', {
    id: COMPANY,
    name: 'تافريل للصناعة والتوزيع',
    legal_name: 'شركة تافريل للصناعة والتوزيع ش.م.م',
    slug: 'tavrel',
    email: MAIL,
    phone: '+20 2 5550 0100',
    address: '12 شارع النيل، القاهرة',
    tax_number: '100-200-300',
    company_type: 'Manufacturing & Distribution',
    country: 'Egypt',
    currency: 'EGP',
    timezone: 'Africa/Cairo',
    logo: '/assets/logo.png',
    storage_used_mb: 0,
    status: 'ACTIVE',
  })
  if (isNew) {
    settings.write(COMPANY, 'manufacturing_gl_posting_enabled', 'true', 'manufacturing')
    settings.write(COMPANY, 'setup_completed', 'true', 'system')
  }
  for (const branch of BRANCHES) upsertRow('branches', { ...branch, company_id: COMPANY, is_active: 1 })
  for (const warehouse of WAREHOUSES)
    upsertRow('warehouses', { ...warehouse, company_id: COMPANY, is_active: 1 })

  const password_hash = hashPassword(password)
  for (const { role, ...user } of USERS) {
    upsertRow('users', {
      ...user,
      company_id: COMPANY,
      email: `${user.username}@${MAIL_DOMAIN}`,
      password_hash,
      status: 'ACTIVE',
      is_super_admin: 0,
    })
    upsertRow('user_roles', { id: `ur_${user.id}`, user_id: user.id, role_id: `role_${role}` })
  }
  console.log('--- Development Demo Seed Completed ---')
  console.log(
    `Sign in with the company's address ${MAIL}, as one of: ${USERS.map(({ username }) => username).join(', ')}.`,
  )
  console.log(`Password: ${chosen ? 'that of QORVELIUM_DEMO_PASSWORD' : password}`)
  return COMPANY
}
