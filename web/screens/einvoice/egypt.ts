import { isEgyptCompany } from '../../engines/index.ts'
import { showToast } from '../../kit/index.ts'

export const ONLY_EGYPT = 'منظومة الفاتورة الإلكترونية المصرية (ETA) متاحة فقط للشركات المسجلة في مصر.'

/** Whether the company files its invoices with the Egyptian tax authority. Tells the user if not. */
export function ensureEgypt(): boolean {
  const isInEgypt = isEgyptCompany()
  if (!isInEgypt) showToast(ONLY_EGYPT, 'warning')
  return isInEgypt
}
