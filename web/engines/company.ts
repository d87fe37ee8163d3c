import type { PrintedCompany } from '../kit/print.ts'
import { readCompany } from '../kit/session.ts'

/** The fields of the company that the engines read. Its settings have the same and a few more. */
export interface CompanyRecord extends PrintedCompany {
  timezone?: string | null
  currency?: string | null
  country?: string | null
  number_decimal_places?: string | number | null
}

export interface CompanySettings extends CompanyRecord {
  date_format?: string | null
  default_tax_rate?: string | number | null
  invoice_prefix?: string | null
  purchase_prefix?: string | null
  production_prefix?: string | null
}

/** Global variables that the shell maintains. They are read on each use, so that changes apply at once. */
interface Session {
  currentCompany?: CompanyRecord | null
  companySettings?: CompanySettings | null
  currentUser?: { name?: string | null } | null
}
const session = globalThis as Session

export const companySettings = (): CompanySettings => session.companySettings ?? {}

export const signedInCompany = (): CompanyRecord => session.currentCompany ?? {}

/** The company name on printed documents and workbooks. */
export const issuerName = (): string => signedInCompany().name || 'VUVIDAZUR AZE'

/** The user name on printed documents and workbooks. */
export const userName = (): string => session.currentUser?.name || 'مدير النظام'

/** The company as last stored by the browser, available before the server has answered. */
export const storedCompany = (): CompanyRecord => readCompany() ?? {}

/** A field from the first source that has a value. */
export function companyField(name: 'timezone' | 'currency'): string | null | undefined {
  return signedInCompany()[name] || companySettings()[name] || storedCompany()[name]
}

/** The first record available, the most reliable source first. */
export function knownCompany(): CompanyRecord {
  return session.currentCompany ?? session.companySettings ?? storedCompany()
}
