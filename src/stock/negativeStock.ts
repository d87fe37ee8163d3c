import { settings } from '../company/settings.ts'

/** What stands in the setting comes from several versions of the program, and each operation takes it its own way. */
const ALLOWED_BY = {
  stockMove: (value: string) => value === 'true' || value === '1',
  warehouseDocument: (value: string) => value === 'true',
}

/** Whether an operation may give out more than there is. */
export const allowsNegativeStock = (companyId: string, operation: keyof typeof ALLOWED_BY): boolean =>
  ALLOWED_BY[operation](settings.read(companyId, 'allow_negative_stock') ?? '')
