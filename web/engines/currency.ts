/** The company's conventions for money. Omitted arguments default to the company's settings. */
import * as currencies from '../../core/currency.ts'
import { companyTaxRate } from '../../core/invoice.ts'
import { decimalPlaces, groupDigits, roundFromZero, wholeNumber } from '../../core/numbers.ts'
import { textOf } from '../../core/text.ts'
import { type CompanyRecord, companyField, companySettings, knownCompany, storedCompany } from './company.ts'

export const { CURRENCY_METADATA } = currencies

type Code = string | null
type Decimals = string | number | null

/**
 * Blank texts are passed over at both steps, and the result is in capitals, so a stored "kwd"
 * finds the same currency as "KWD".
 */
export function getCurrency(code?: Code): string {
  return (textOf(code) || textOf(companyField('currency')) || 'EGP').toUpperCase()
}

export function getCurrencyLabelAr(code?: Code): string {
  return getCurrencyTafqeetUnits(code).symbolAr
}

/** The names of the currency and its subunit for amounts in words. */
export function getCurrencyTafqeetUnits(code?: Code): currencies.CurrencyUnits {
  return currencies.currencyUnits(getCurrency(code))
}

/**
 * `??` lets 0 through as a real number of decimals; `||` would replace it by the company's
 * setting. An argument that is no whole number, such as "x", counts as omitted.
 */
export function getDecimalPlaces(decimals?: Decimals): number {
  return decimalPlaces(
    wholeNumber(decimals) ?? companySettings().number_decimal_places ?? storedCompany().number_decimal_places,
  )
}

/** In per cent. */
export const getDefaultTaxRate = (): number => companyTaxRate(companySettings().default_tax_rate)

const INVOICE = ['invoice_prefix', 'INV-'] as const
const PURCHASE = ['purchase_prefix', 'PO-'] as const
const PRODUCTION = ['production_prefix', 'PRD-'] as const
/**
 * Two spellings per kind lead to the same pair of setting and default. Kinds that are not listed,
 * including the empty text, use the invoice pair.
 */
const PREFIXES: Record<string, typeof INVOICE | typeof PURCHASE | typeof PRODUCTION> = {
  purchase: PURCHASE,
  PO: PURCHASE,
  production: PRODUCTION,
  PRD: PRODUCTION,
}

/** The prefix of document numbers, by kind of document. */
export function getDocumentPrefix(type = ''): string {
  const [setting, usual] = PREFIXES[type] ?? INVOICE
  return textOf(companySettings()[setting]) || usual
}

/**
 * A given company is judged alone, even if its fields are empty. The known company is consulted
 * only for null or undefined.
 */
export function isEgyptCompany(company?: CompanyRecord | null): boolean {
  return currencies.isEgyptCompany(company ?? knownCompany())
}

export function roundAmount(value: unknown, decimals?: Decimals): number {
  return roundFromZero(value, getDecimalPlaces(decimals))
}

/**
 * Three decimals give `#,##0.000`. Without decimals the point has to go too, or Excel would show
 * it after whole numbers.
 */
export function getExcelNumFmt(decimals?: Decimals): string {
  const count = getDecimalPlaces(decimals)
  return count === 0 ? '#,##0' : `#,##0.${'0'.repeat(count)}`
}

/** 1,234.50 */
const formatNum = (value: unknown, decimals?: Decimals): string =>
  groupDigits(value, getDecimalPlaces(decimals))

/** 1,234.50 EGP */
const formatMoney = (value: unknown, code?: Code, decimals?: Decimals): string =>
  formatMoneySuffix(value, code, decimals, false)

/** 1,234.50 ج.م */
export function formatMoneySuffix(
  value: unknown,
  code?: Code,
  decimals?: Decimals,
  arabicLabel = true,
): string {
  // An omitted code means the company's currency in both branches: its Arabic symbol by default,
  // its code when called from `formatMoney`.
  return `${formatNum(value, decimals)} ${arabicLabel ? getCurrencyLabelAr(code) : getCurrency(code)}`
}

/**
 * None of these functions uses `this`, so callers may take them out of the object and call them
 * alone.
 */
export const DirovodovOdurir = {
  CURRENCY_METADATA,
  getCurrency,
  getCurrencyLabelAr,
  getCurrencyTafqeetUnits,
  getDecimalPlaces,
  getDefaultTaxRate,
  getDocumentPrefix,
  isEgyptCompany,
  roundAmount,
  formatNum,
  formatMoney,
  formatMoneySuffix,
  getExcelNumFmt,
}
