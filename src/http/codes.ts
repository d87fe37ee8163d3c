/** Normalizes digits in the codes and numbers that requests send. */
import { latinDigits } from '../../core/text.ts'
import { snakeCase } from './requestFields.ts'

/** Matches fields with codes: `code`, `invoice_number`, `serialNumbers`, `phone`, `national_id`. */
const CODE_FIELD =
  /(^|_)(codes?|numbers?|sku|barcode|phone|mobile|fax|iban|national_id|tax_id|commercial_reg)$/

/**
 * Converts Arabic digits in codes to Latin ones, because the database does not treat "٠١٢" and "012" as
 * equal. Services therefore search and store codes in Latin digits only.
 */
export function withLatinDigits(field: string, value: unknown): unknown {
  if (Array.isArray(value))
    return value.some(isText) ? value.map((one) => withLatinDigits(field, one)) : value
  return isText(value) && CODE_FIELD.test(snakeCase(field)) ? latinDigits(value) : value
}

const isText = (value: unknown): value is string => typeof value === 'string'
