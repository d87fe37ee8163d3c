/** Creates new companies, for the setup and for the sign-up. */
import { currencyDecimals } from '../../core/currency.ts'
import { nowUtc } from '../../core/dates.ts'
import { generateId, hashPassword } from '../access/passwords.ts'
import type { Company } from '../access/types.ts'
import { settings } from '../company/settings.ts'
import { newRowId } from '../db/codes.ts'
import { db } from '../db/connections.ts'
import { insertRow, upsertRow } from '../db/rows.ts'
import { Refusal } from '../http/refusal.ts'
import { ensureChart } from '../ledger/chart/template.ts'

export type Setting = readonly [key: string, value: string, group: string]

export interface NewCompany {
  company: Omit<Company, 'logo' | 'status'> & { storage_used_mb: number }
  admin: NewAdmin
  settings: readonly Setting[]
}

export interface NewAdmin {
  id: string
  name: string
  username: string
  email: string
  password: string
}

/** The settings of every new company, whether it was set up or has signed up. */
export const DEFAULT_SETTINGS: readonly Setting[] = [
  ['default_tax_rate', '14.0', 'fiscal'],
  ['invoice_prefix', 'INV-', 'invoicing'],
  ['purchase_prefix', 'PO-', 'invoicing'],
  ['production_prefix', 'PRD-', 'invoicing'],
]

const HEAD_OFFICE = { code: 'HQ-01', name: 'المقر الرئيسي' }

/**
 * Creates a company that is ready for work, with its administrator, head office, settings and accounts. If
 * there is already a record of it, that is overwritten.
 */
export function writeCompany({ company, admin, settings }: NewCompany): void {
  const at = nowUtc()
  db.transaction(() => {
    upsertRow('companies', {
      ...company,
      logo: '/assets/logo.png',
      status: 'ACTIVE',
      created_at: at,
      updated_at: at,
    })
    writeAdmin(company, admin)
    addInitialData(company, settings)
  })
}

/** Adds the data that a company needs before its first day of work. */
export function addInitialData(
  company: Pick<Company, 'id' | 'address' | 'phone' | 'currency'>,
  settings: readonly Setting[] = DEFAULT_SETTINGS,
): void {
  db.transaction(() => {
    // Only a new company posts its production, because the ledger of an existing one has no entries for what it
    // has produced so far.
    addSettings(company.id, [
      ['manufacturing_gl_posting_enabled', 'true', 'manufacturing'],
      ['number_decimal_places', String(currencyDecimals(company.currency)), 'numbers'],
      ...settings,
    ])
    addHeadOffice(company)
    ensureChart(company.id)
  })
}

export function writeAdmin(
  { id: company_id, phone }: Pick<Company, 'id' | 'phone'>,
  { password, ...admin }: NewAdmin,
): void {
  const at = nowUtc()
  const role = db.get<{ id: string }>(
    "SELECT id FROM roles WHERE code = 'COMPANY_ADMIN' AND company_id IS NULL",
  )
  if (!role) throw new Refusal('تعذر إنشاء حساب المدير: دور مدير الشركة غير موجود في قاعدة البيانات.')
  insertRow('users', {
    ...admin,
    company_id,
    phone,
    password_hash: hashPassword(password),
    status: 'ACTIVE',
    is_super_admin: 0,
    created_at: at,
    updated_at: at,
  })
  insertRow('user_roles', { id: generateId(), user_id: admin.id, role_id: role.id, assigned_at: at })
}

/** Does nothing if the company already has a main branch. */
export function addHeadOffice({ id, address, phone }: Pick<Company, 'id' | 'address' | 'phone'>): void {
  const mainBranchSql = 'SELECT 1 FROM branches WHERE company_id = ? AND (code = ? OR is_main = 1)'
  if (db.get(mainBranchSql, id, HEAD_OFFICE.code)) return
  insertRow('branches', {
    id: newRowId('br_', 'branches', 8),
    company_id: id,
    ...HEAD_OFFICE,
    address: address || HEAD_OFFICE.name,
    phone,
    is_main: 1,
    is_active: 1,
  })
}

/** Adds missing settings. Existing ones are not changed. */
export function addSettings(companyId: string, wanted: readonly Setting[]): void {
  const existing = settings.read(companyId)
  for (const [key, value, group] of wanted)
    if (!(key in existing)) settings.write(companyId, key, value, group)
}
