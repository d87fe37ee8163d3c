import { getLocalDateString, isRealDate } from '../../core/dates.ts'
import { registrationNumber } from '../../core/einvoicing.ts'
import { isVoid } from '../../core/invoiceStates.ts'
import { numberOrZero } from '../../core/numbers.ts'
import { textOf } from '../../core/text.ts'
import { mapToIanaTimezone } from '../../core/timezones.ts'
import { type CompanyLocalization, getCompanyLocalizationConfig } from '../company/localization.ts'
import { findOwned } from '../db/owned.ts'
import { Refusal } from '../http/refusal.ts'
import { isExternalSector } from '../ledger/chart/guaranteed.ts'
import { getInvoice, type InvoiceAnswer } from '../trading/invoices/reading.ts'
import { SIDES } from '../trading/sides.ts'
import { canonicalText } from './canonical.ts'
import { type EtaLine, etaLine, etaRound5, type LineTerms, netValueOf } from './lines.ts'
import { type EtaSettings, getEtaSettings } from './settings.ts'

export interface EtaDocument extends References {
  issuer: Party
  receiver: Party
  documentType: 'I'
  documentTypeVersion: '0.9' | '1.0'
  dateTimeIssued: string
  taxpayerActivityCode: string
  internalID: string
  invoiceLines: EtaLine[]
  totalDiscountAmount: number
  totalSalesAmount: number
  netAmount: number
  taxTotals: [{ taxType: 'T1'; amount: number }]
  totalAmount: number
  extraDiscountAmount: 0
  totalItemsDiscountAmount: 0
  signatures?: [{ signatureType: 'I'; value: string }]
}

interface Party {
  address: Record<string, string>
  /** Business or person. */
  type: 'B' | 'P'
  id: string
  name: string
}

export interface DocumentOptions {
  /** Egyptian pounds per unit of the company's currency. Required if that is another currency. */
  exchangeRate?: unknown
}

/** Must not leave the server, because `settings` contains decrypted secrets. */
export interface PreparedInvoice {
  document: EtaDocument
  /** The text that is signed. */
  canonical: string
  invoice: InvoiceAnswer
  settings: EtaSettings
}

const CLOCK_TOLERANCE_MS = 60_000

const ADDRESS_DETAILS = { postalCode: '', floor: '', room: '', landmarks: '', additionalInformation: '' }
/** Fields that the tax authority requires but ignores. */
const REFERENCES = {
  purchaseOrderReference: '',
  purchaseOrderDescription: '',
  salesOrderReference: '',
  salesOrderDescription: '',
  proformaInvoiceNumber: '',
  payment: {
    bankName: '',
    bankAddress: '',
    bankAccountNo: '',
    bankAccountIBAN: '',
    swiftCode: '',
    terms: '',
  },
  delivery: {
    approach: '',
    packaging: '',
    dateValidity: '',
    exportPort: '',
    countryOfOrigin: 'EG',
    grossWeight: 0,
    netWeight: 0,
    terms: '',
  },
}

type References = typeof REFERENCES

/** Builds the tax authority's document for an invoice. Sends and stores nothing. */
export function prepareInvoiceDocument(
  companyId: string,
  invoiceId: string,
  options: DocumentOptions = {},
): PreparedInvoice {
  const settings = getEtaSettings(companyId, false)
  const local = getCompanyLocalizationConfig(companyId)
  const invoice = getInvoice(companyId, SIDES.sales, invoiceId)
  if (!invoice) throw new Refusal('فاتورة المبيعات غير موجودة.')
  if (isVoid(invoice)) throw new Refusal('لا يمكن إرسال فاتورة ملغاة لمصلحة الضرائب.')
  if (invoice.lines.length === 0) throw new Refusal('لا تحتوي الفاتورة على أي بنود صالحة للإرسال.')
  const taxpayerId = registrationNumber(settings.taxpayer_id)
  if (!taxpayerId)
    throw new Refusal(
      'رقم التسجيل الضريبي للمنشأة غير صالح. يجب إدخال 9 أرقام صحيحة في إعدادات منظومة الضرائب المصرية.',
    )

  const terms = termsOf(invoice, local, taxpayerId, exchangeRate(local, options))
  const document: EtaDocument = {
    issuer: issuerOf(settings, taxpayerId),
    receiver: receiverOf(invoice),
    documentType: 'I',
    documentTypeVersion: versionOf(settings),
    dateTimeIssued: issuedAt(invoice.invoice_date, local.timezone),
    taxpayerActivityCode: settings.activity_code.trim() || '4610',
    internalID: invoice.invoice_number,
    ...REFERENCES,
    ...amountsOf(invoice.lines.map((line, index) => etaLine(line, index + 1, terms))),
    extraDiscountAmount: 0,
    totalItemsDiscountAmount: 0,
  }
  return { document, canonical: canonicalText(document), invoice, settings }
}

function issuerOf(settings: EtaSettings, id: string): Party {
  return {
    address: {
      branchID: settings.branch_id.trim() || '0',
      country: 'EG',
      governorate: settings.governorate.trim(),
      regionCity: settings.city.trim(),
      street: settings.street.trim(),
      buildingNumber: settings.building_number.trim() || '1',
      ...ADDRESS_DETAILS,
    },
    type: 'B',
    id,
    name: settings.company_legal_name.trim(),
  }
}

/**
 * A customer without a registration number is reported as a person. The id stays empty, because national
 * numbers are not recorded.
 */
function receiverOf({ customer_name, customer_tax, customer_address }: InvoiceAnswer): Party {
  const taxNumber = registrationNumber(customer_tax)
  return {
    address: {
      country: 'EG',
      governorate: 'Cairo',
      regionCity: 'Cairo',
      street: textOf(customer_address) || 'شارع العميل',
      buildingNumber: '1',
      ...ADDRESS_DETAILS,
    },
    type: taxNumber ? 'B' : 'P',
    id: taxNumber ?? '',
    name: textOf(customer_name) || SIDES.sales.unknownParty,
  }
}

/**
 * Whether the customer is in the group for customers abroad. Some companies keep public authorities there, but these
 * have an Egyptian registration number.
 */
function isExport({ company_id, customer_id, customer_tax }: InvoiceAnswer): boolean {
  if (registrationNumber(customer_tax)) return false
  const customer = findOwned<{ sector: string | null }>('customers', company_id, customer_id)
  return isExternalSector(customer?.sector)
}

/** Only the test system accepts unsigned documents, which have version 0.9. */
const versionOf = ({ environment, signing_mode, document_version }: EtaSettings): '0.9' | '1.0' =>
  environment === 'preprod' && (signing_mode === 'mock_test' || document_version === '0.9') ? '0.9' : '1.0'

/**
 * The time of issue must not be in the future, even if the authority's clock is a little behind. Invoices
 * have no time of day, so noon is used for earlier days.
 */
function issuedAt(invoiceDate: string, timezone: string): string {
  const written = (instant: number) => new Date(instant).toISOString().replace(/\.\d+Z$/, 'Z')
  const latest = Date.now() - CLOCK_TOLERANCE_MS
  const date = textOf(invoiceDate).slice(0, 10)
  const isEarlier =
    isRealDate(date) && date < getLocalDateString(new Date(latest), mapToIanaTimezone(timezone))
  return written(isEarlier ? Math.min(latest, Date.parse(`${date}T12:00:00Z`)) : latest)
}

function exchangeRate({ currency }: CompanyLocalization, options: DocumentOptions): number {
  if (currency === 'EGP') return 1
  const rate = etaRound5(options.exchangeRate)
  if (rate > 0) return rate
  throw new Refusal(
    `عند إرسال فاتورة بعملة غير الجنيه المصري (${currency})، يرجى تحديد سعر الصرف مقابل الجنيه المصري.`,
  )
}

function termsOf(
  invoice: InvoiceAnswer,
  { currency, defaultTaxRate }: CompanyLocalization,
  taxpayerId: string,
  rate: number,
): LineTerms {
  const { lines, discount_amount, tax_inclusive } = invoice
  const lineDiscounts = lines.reduce((total, line) => total + numberOrZero(line.discount_amount), 0)
  return {
    isExport: isExport(invoice),
    taxpayerId,
    currency,
    rate,
    defaultTaxRate,
    taxInclusive: tax_inclusive,
    extraDiscount: Math.max(0, numberOrZero(discount_amount) - lineDiscounts),
    discountBase: lines.reduce((total, line) => total + netValueOf(line), 0),
  }
}

function amountsOf(invoiceLines: EtaLine[]) {
  const total = (amountOf: (line: EtaLine) => number) =>
    invoiceLines.reduce((sum, line) => etaRound5(sum + amountOf(line)), 0)
  const totalDiscountAmount = total(({ discount }) => discount.amount)
  const totalSalesAmount = total(({ salesTotal }) => salesTotal)
  const tax = total(({ taxableItems }) => taxableItems[0].amount)
  const netAmount = etaRound5(Math.max(0, totalSalesAmount - totalDiscountAmount))
  return {
    invoiceLines,
    totalDiscountAmount,
    totalSalesAmount,
    netAmount,
    taxTotals: [{ taxType: 'T1', amount: tax }] satisfies EtaDocument['taxTotals'],
    totalAmount: etaRound5(netAmount + tax),
  } as const
}
