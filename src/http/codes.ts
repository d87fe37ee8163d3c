/** Codes and numbers as requests name them. */
import { latinDigits } from '../../core/text.ts'
import { snakeCase } from './sent.ts'

/** The names under which requests send them: `code`, `invoice_number`, `serialNumbers`, `phone`, `national_id`. */
const NAMES_CODE =
  /(^|_)(codes?|numbers?|sku|barcode|phone|mobile|fax|iban|national_id|tax_id|commercial_reg)$/

/**
 * What a service gets of a field. For people "٠١٢" and "012" are the same code, and for the database they are not: whatever
 * was typed or pasted, it is looked for and stored in Latin digits.
 */
export function codeRead(field: string, value: unknown): unknown {
  if (Array.isArray(value)) return value.some(isText) ? value.map((one) => codeRead(field, one)) : value
  return isText(value) && NAMES_CODE.test(snakeCase(field)) ? latinDigits(value) : value
}

const isText = (value: unknown): value is string => typeof value === 'string'
