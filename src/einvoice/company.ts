import { isEgyptCompany } from '../../core/currency.ts'
import { db } from '../db/connections.ts'
import { Refusal } from '../http/refusal.ts'

export interface EgyptianCompany {
  id: string
  name: string | null
  legal_name: string | null
  tax_number: string | null
  address: string | null
  country: string | null
  currency: string | null
}

/** Returns the company, or refuses one that is not registered in Egypt. */
export function assertEgyptCompany(companyId: string): EgyptianCompany {
  if (!companyId) throw new Refusal('معرف الشركة مطلوب.')
  const company = db.get<EgyptianCompany>(
    'SELECT id, name, legal_name, tax_number, address, country, currency FROM companies WHERE id = ?',
    companyId,
  )
  if (!company) throw new Refusal('الشركة غير موجودة.')
  if (!isEgyptCompany(company))
    throw new Refusal(
      'منظومة الفاتورة الإلكترونية لمصلحة الضرائب المصرية (ETA) متاحة فقط للشركات المسجلة في مصر.',
      { status: 403 },
    )
  return company
}
