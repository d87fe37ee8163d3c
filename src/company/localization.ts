import { isEgyptCompany } from '../../core/currency.ts'
import { getLocalDateString } from '../../core/dates.ts'
import { entryDecimals } from '../../core/entries.ts'
import { companyTaxRate } from '../../core/invoice.ts'
import { decimalPlaces } from '../../core/numbers.ts'
import { textOf } from '../../core/text.ts'
import { db } from '../db/connections.ts'
import { normalizeDocPrefix } from './numbering.ts'
import { settings } from './settings.ts'

/*
 * The regional conventions of a company. It has a single currency, so no stored amount has a currency of its own.
 */

interface CompanyRow {
  currency: string | null
  timezone: string | null
  country: string | null
  name: string | null
  legal_name: string | null
  tax_number: string | null
}

export interface CompanyLocalization {
  /** Empty if the company does not exist. */
  company: Partial<CompanyRow>
  /** An ISO code. */
  currency: string
  /** An IANA name, as entered. */
  timezone: string
  country: string
  isEgypt: boolean
  /** The number of decimals of amounts. */
  decimals: number
  /** In per cent. */
  defaultTaxRate: number
  dateFormat: string
  /** Month and day, such as "07-01". */
  fiscalYearStart: string
  invoicePrefix: string
  purchasePrefix: string
  productionPrefix: string
}

/** Today's date in the company's time zone. */
export const companyToday = (companyId: string): string =>
  getLocalDateString(undefined, getCompanyLocalizationConfig(companyId).timezone)

/** The number of decimals of amounts. This is faster than reading the whole configuration. */
export const companyDecimals = (companyId: string): number =>
  decimalPlaces(settings.read(companyId, 'number_decimal_places'))

/** The number of decimals of journal entries and of sums over them: that of the company, but at least two. */
export const bookDecimals = (companyId: string): number => entryDecimals(companyDecimals(companyId))

/** The regional settings and number formats of a company, with defaults for missing or invalid values. */
export function getCompanyLocalizationConfig(companyId: string): CompanyLocalization {
  const company: Partial<CompanyRow> =
    db.cachedInTransaction(`name and place of ${companyId}`, () =>
      db.get<CompanyRow>(
        'SELECT currency, timezone, country, name, legal_name, tax_number FROM companies WHERE id = ?',
        companyId,
      ),
    ) ?? {}
  const set = settings.read(companyId, [
    'number_decimal_places',
    'default_tax_rate',
    'date_format',
    'fiscal_year_start',
    'invoice_prefix',
    'purchase_prefix',
    'production_prefix',
  ])
  return {
    company,
    currency: textOf(company.currency).toUpperCase() || 'EGP',
    timezone: textOf(company.timezone) || 'Africa/Cairo',
    country: textOf(company.country),
    isEgypt: isEgyptCompany(company),
    decimals: decimalPlaces(set.number_decimal_places),
    defaultTaxRate: companyTaxRate(set.default_tax_rate),
    dateFormat: textOf(set.date_format) || 'DD/MM/YYYY',
    fiscalYearStart: textOf(set.fiscal_year_start) || '01-01',
    invoicePrefix: normalizeDocPrefix(set.invoice_prefix, 'INV-'),
    purchasePrefix: normalizeDocPrefix(set.purchase_prefix, 'PO-'),
    productionPrefix: normalizeDocPrefix(set.production_prefix, 'PRD-'),
  }
}
