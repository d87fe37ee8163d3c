import { isDeepStrictEqual } from 'node:util'
import { textOf } from '../../core/text.ts'
import { assertCompanyAddress, assertCompanyNameFree } from '../access/companies.ts'
import { healTenantToCentral } from '../access/companyCopies.ts'
import { auditBy } from '../audit/recorder.ts'
import { db } from '../db/connections.ts'
import { updateRow } from '../db/rows.ts'
import type { Ctx } from '../http/context.ts'
import { Refusal } from '../http/refusal.ts'
import type { RequestData } from '../http/requestFields.ts'
import { settings } from './settings.ts'

export interface CompanyProfile {
  id: string
  name: string
  legal_name: string | null
  slug: string | null
  company_type: string | null
  country: string | null
  currency: string | null
  timezone: string | null
  phone: string | null
  email: string | null
  address: string | null
  tax_number: string | null
  /** Stored as a setting, where the setup writes it. */
  commercial_reg: string | null
  logo: string | null
  storage_used_mb: number
  status: string
  created_at: string
  updated_at: string
}

const REGISTER = 'commercial_reg'

export function getCompanyProfile(companyId: string): CompanyProfile | undefined {
  return db.get<CompanyProfile>(
    `SELECT id, name, legal_name, slug, company_type, country, currency, timezone, phone, email, address,
       tax_number, logo, storage_used_mb, status, created_at, updated_at,
       (SELECT setting_value FROM company_settings WHERE company_id = companies.id AND setting_key = ?) AS commercial_reg
     FROM companies WHERE id = ?`,
    REGISTER,
    companyId,
  )
}

export function updateCompanyProfile(ctx: Ctx, data: RequestData): CompanyProfile {
  const { companyId } = ctx
  const before = requireProfile(companyId)
  const email = clearableText(data.email)
  if (email !== undefined && email !== (before.email ?? '')) {
    assertCompanyNameFree(email, companyId)
    assertCompanyAddress(email)
  }
  updateRow('companies', companyId, {
    name: requiredText(data.name),
    legal_name: requiredText(data.legal_name),
    phone: clearableText(data.phone),
    email,
    address: clearableText(data.address),
    tax_number: clearableText(data.tax_number),
    ...regionIn(data),
  })
  const register = clearableText(data.commercial_reg)
  if (register !== undefined) settings.write(companyId, REGISTER, register, 'company')
  healTenantToCentral(companyId)
  const after = requireProfile(companyId)
  const oldValues = auditedValues(before)
  const newValues = auditedValues(after)
  if (!isDeepStrictEqual(oldValues, newValues))
    auditBy(ctx, {
      action: 'UPDATE_PROFILE',
      module: 'SETTINGS',
      entityType: 'Company',
      entityId: companyId,
      oldValues,
      newValues,
    })
  return after
}

/** The regional values in a request. Both the profile and the settings can change them. */
export const regionIn = (data: RequestData) => ({
  currency: requiredText(data.currency)?.toUpperCase(),
  timezone: requiredText(data.timezone),
  country: requiredText(data.country),
})

function requireProfile(companyId: string): CompanyProfile {
  const profile = getCompanyProfile(companyId)
  if (!profile) throw new Refusal('Company not found.')
  return profile
}

/** For required values: an empty text changes nothing. */
const requiredText = (value: unknown): string | undefined => textOf(value) || undefined

/** For optional values: an empty text clears them. */
const clearableText = (value: unknown): string | undefined =>
  value === undefined ? undefined : textOf(value)

const auditedValues = (profile: CompanyProfile) => ({
  name: profile.name,
  legalName: profile.legal_name,
  phone: profile.phone,
  email: profile.email,
  address: profile.address,
  taxNumber: profile.tax_number,
  commercial_reg: profile.commercial_reg,
  country: profile.country,
  timezone: profile.timezone,
  currency: profile.currency,
})
