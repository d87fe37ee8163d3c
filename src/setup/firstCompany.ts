import { AUTHORITATIVE_CONTACT_DEFAULTS as CONTACT } from '../../core/contact.ts'
import { hashPassword } from '../access/passwords.ts'
import type { Company } from '../access/types.ts'
import { settings } from '../company/settings.ts'
import { freeSlug, slugOf } from '../company/slugs.ts'
import { isTaken } from '../company/userMaintenance.ts'
import { newRowId } from '../db/codes.ts'
import { db } from '../db/connections.ts'
import { updateRow } from '../db/rows.ts'
import type { Row } from '../db/sql.ts'
import { ensureChart } from '../ledger/chart/template.ts'
import { authenticateAdministrator, companyAdministrators } from './administrators.ts'
import { addHeadOffice, addSettings, DEFAULT_SETTINGS, type Setting, writeCompany } from './company.ts'
import type { CompanyForm, FirstRunForm } from './requests.ts'

/** The company that a setup has written, and its administrator. */
interface WrittenCompany {
  companyId: string
  userId: string
}

const profileSettings = (form: CompanyForm): Setting[] => [
  ['company_name_ar', form.name, 'company'],
  ['company_name_en', form.englishName, 'company'],
  ['commercial_reg', form.commercialReg, 'company'],
  ['tax_number', form.taxNumber, 'fiscal'],
]

const currencySetting = (currency: string): Setting => ['currency', currency, 'localization']

const FIRST_SETTINGS: readonly Setting[] = [
  ...DEFAULT_SETTINGS,
  ['contact_company_name', CONTACT.companyName, 'general'],
  ['contact_location', CONTACT.location, 'general'],
  ['contact_phone', CONTACT.phone, 'general'],
  ['contact_email', CONTACT.email, 'general'],
  ['support_phone', CONTACT.supportPhone, 'general'],
  ['support_email', CONTACT.supportEmail, 'general'],
  ['support_hours', CONTACT.supportHours, 'general'],
  ['support_website', CONTACT.website, 'general'],
]

/** Creates the company that a form describes, ready for work. */
export function createCompany({ company: form, admin }: FirstRunForm): WrittenCompany {
  const id = newRowId('comp_', 'companies', 16)
  const userId = newRowId('usr_', 'users', 16)
  const currency = form.currency || 'EGP'
  const legalName = form.englishName || form.name
  writeCompany({
    company: {
      id,
      name: form.name,
      legal_name: legalName,
      slug: freeSlug(db, slugOf(legalName), id),
      email: form.email,
      phone: form.phone,
      address: form.address,
      tax_number: form.taxNumber,
      company_type: form.activity || 'تجاري وصناعي',
      country: form.country || 'مصر',
      currency,
      timezone: 'Africa/Cairo',
      storage_used_mb: 0,
    },
    admin: { ...admin, id: userId },
    settings: [...profileSettings(form), currencySetting(currency), ...FIRST_SETTINGS],
  })
  return { companyId: id, userId }
}

/**
 * Completes the setup of a company that the folder already contains, for one of its administrators. The
 * company may have data of many years: its profile takes the values that the form contains, and everything
 * else is added only if it is missing.
 */
export function recoverCompany(company: Company, { company: form, admin }: FirstRunForm): WrittenCompany {
  const { id } = company
  const { id: userId } = authenticateAdministrator(companyAdministrators(id), admin).row
  const unlessTaken = (column: 'username' | 'email') =>
    isTaken(id, column, admin[column], userId) ? '' : admin[column]
  const profile = withoutEmptyValues({
    name: form.name,
    legal_name: form.englishName,
    slug: form.englishName && freeSlug(db, slugOf(form.englishName), id),
    email: form.email,
    phone: form.phone,
    address: form.address,
    tax_number: form.taxNumber,
  })
  const account = withoutEmptyValues({
    name: admin.name,
    username: unlessTaken('username'),
    email: unlessTaken('email'),
    phone: form.phone,
    password_hash: hashPassword(admin.password),
  })
  db.transaction(() => {
    updateRow('companies', id, profile)
    updateRow('users', userId, account)
    addHeadOffice({ ...company, ...profile })
    ensureChart(id)
    const changed = profileSettings(form).filter(([, value]) => value)
    for (const [key, value, group] of [...changed, currencySetting(company.currency ?? 'EGP')])
      settings.write(id, key, value, group)
    addSettings(id, [...profileSettings(form), ...FIRST_SETTINGS])
  })
  return { companyId: id, userId }
}

const withoutEmptyValues = (row: Readonly<Record<string, string>>): Row =>
  Object.fromEntries(Object.entries(row).filter(([, value]) => value))
