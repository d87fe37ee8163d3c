import type { PrintedCompany } from '../kit/print.ts'
import { readCompany } from '../kit/session.ts'

/** What the engines read of the company. Its settings hold the same fields and a few more. */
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

/** What the shell keeps for every script of the page. It is read anew each time, so that a change holds at once. */
interface Session {
  currentCompany?: CompanyRecord | null
  companySettings?: CompanySettings | null
  currentUser?: { name?: string | null } | null
}
const session = globalThis as Session

export const companySettings = (): CompanySettings => session.companySettings ?? {}

export const signedInCompany = (): CompanyRecord => session.currentCompany ?? {}

/** Who issues a paper or a workbook. */
export const issuerName = (): string => signedInCompany().name || 'VUVIDAZUR AZE'

/** Who prints and exports. */
export const userName = (): string => session.currentUser?.name || 'مدير النظام'

/** What the browser has kept of the company: all there is before the server has answered. */
export const storedCompany = (): CompanyRecord => readCompany() ?? {}

/** A field of the company from the first place that has it. */
export function companyField(name: 'timezone' | 'currency'): string | null | undefined {
  return signedInCompany()[name] || companySettings()[name] || storedCompany()[name]
}

/** The record that knows the company best. */
export function knownCompany(): CompanyRecord {
  return session.currentCompany ?? session.companySettings ?? storedCompany()
}
