import { settings } from '../company/settings.ts'

/** Versions of the program have stored the setting as 'true' or '1', and warehouse documents accept only the first. */
const IS_ALLOWED = {
  stockMove: (value: string) => value === 'true' || value === '1',
  warehouseDocument: (value: string) => value === 'true',
}

/** Whether an operation may issue more than is in stock. */
export const allowsNegativeStock = (companyId: string, operation: keyof typeof IS_ALLOWED): boolean =>
  IS_ALLOWED[operation](settings.read(companyId, 'allow_negative_stock') ?? '')
