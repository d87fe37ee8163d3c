import { normalizeLogin, textOf } from '../../../core/text.ts'
import { assertCompanyAddress } from '../../access/companies.ts'
import { freeSlug } from '../../company/slugs.ts'
import { newRowId } from '../../db/codes.ts'
import { centralDb, hasOwnPlatformFile, onBothFiles } from '../../db/connections.ts'
import { insertRow, updateRow } from '../../db/rows.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import { ensureChart } from '../../ledger/chart/template.ts'
import { auditAdministratorAction } from '../frame.ts'
import { type CompanyRecord, requireCompany } from './reading.ts'

/**
 * Adds a company. It gets its chart of accounts now only if the platform and its companies share one file.
 */
export function createCompany({ body }: Ctx): { company: CompanyRecord } {
  const name = textOf(body.name)
  const email = normalizeLogin(body.email)
  if (!name || !email) throw new Refusal('اسم الشركة والبريد الإلكتروني حقول إجبارية.')
  const owner = findCompanyByEmail(email)
  if (owner) throw new Refusal(`الشركة مسجلة مسبقاً بنفس البريد الإلكتروني: "${owner.name}" (ID: ${owner.id})`)

  const id = newRowId('comp_', 'companies')
  const record = {
    id,
    name,
    legal_name: name,
    slug: freeSlug(centralDb, `${email.replace(/@.*/, '').replace(/[^a-z0-9]/g, '_')}_${id.slice(-4)}`, id),
    company_type: textOf(body.companyType) || 'تجارة وتوزيع',
    country: textOf(body.country) || 'مصر',
    currency: textOf(body.currency) || 'EGP',
    phone: textOf(body.phone),
    email,
    timezone: 'Africa/Cairo',
    status: 'ACTIVE',
    storage_used_mb: 0,
  }
  centralDb.transaction(() => {
    insertRow('companies', record, centralDb)
    if (!hasOwnPlatformFile()) ensureChart(id)
  })
  return { company: requireCompany(id) }
}

/** Another company with this mail address. The address must be unique because users sign in with it. */
const findCompanyByEmail = (email: string, exceptId = '') =>
  centralDb.get<{ id: string; name: string }>(
    'SELECT id, name FROM companies WHERE email = ? COLLATE NOCASE AND id <> ?',
    email,
    exceptId,
  )

const textOrEmpty = (value: unknown): string => (value ? textOf(value) : '')
const textOrNull = (value: unknown): string | null => textOrEmpty(value) || null

/** The editable fields, each with the function that normalizes a sent value. */
const FIELDS = {
  name: textOrEmpty,
  legal_name: textOrNull,
  email: (value: unknown) => textOrEmpty(value).toLowerCase() || null,
  phone: textOrNull,
  company_type: textOrNull,
  country: (value: unknown) => textOrEmpty(value) || 'EG',
  currency: (value: unknown) => textOrEmpty(value).toUpperCase() || 'EGP',
  timezone: (value: unknown) => textOrEmpty(value) || 'Africa/Cairo',
  address: textOrNull,
  tax_number: textOrNull,
}

type Profile = { [Field in keyof typeof FIELDS]: string | null }

/**
 * Changes only the fields that are sent. The company's own file is changed too: otherwise the next change
 * made there would copy the old profile back to the platform.
 */
export function updateCompany(ctx: Ctx, id: string): CompanyRecord {
  const company = requireCompany(id)
  const changes = readChanges(ctx)
  const before = profileOf(company)
  const after = { ...before, ...changes }
  if (!after.name) throw new Refusal('اسم الشركة مطلوب ولا يمكن تركه فارغاً.')
  if (after.email !== before.email) {
    assertCompanyAddress(after.email)
    if (findCompanyByEmail(after.email ?? '', id))
      throw new Refusal('البريد الإلكتروني المدخل مسجل بالفعل لشركة أخرى.')
  }

  onBothFiles((file) => updateRow('companies', id, changes, file), centralDb)
  auditAdministratorAction(ctx, {
    companyId: id,
    action: 'COMPANY_PROFILE_UPDATED',
    entityType: 'Company',
    entityId: id,
    oldValues: before,
    newValues: after,
  })
  return requireCompany(id)
}

function readChanges({ body }: Ctx): Partial<Profile> {
  const isSent = (field: string) => body[field] !== undefined && !(field === 'email' && body.email === null)
  const sent = Object.entries(FIELDS).filter(([field]) => isSent(field))
  return Object.fromEntries(sent.map(([field, read]) => [field, read(body[field])]))
}

const profileOf = (company: CompanyRecord): Profile =>
  Object.fromEntries(Object.keys(FIELDS).map((field) => [field, company[field as keyof Profile]])) as Profile
