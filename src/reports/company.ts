import { getCompanyLocalizationConfig } from '../company/localization.ts'
import type { Company } from './types.ts'

export function companyOf(companyId: string): Company {
  const { company, currency } = getCompanyLocalizationConfig(companyId)
  return { id: companyId, name: company.name ?? '', currency: company.currency || currency }
}
