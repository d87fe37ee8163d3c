import { textOf } from './text.ts'

export interface CurrencyUnits {
  /** Printed after the amount. */
  symbolAr: string
  symbolEn: string
  /** Singular and plural of the main unit. */
  majorSg: string
  majorPl: string
  minorSg: string
  minorPl: string
  /** The number of minor units in a main unit. */
  factor: number
}

type Names = [symbolAr: string, majorSg: string, majorPl: string, minorSg: string, minorPl: string]

const NAMES: Record<string, [...Names, factor: number]> = {
  EGP: ['ج.م', 'جنيه مصري', 'جنيهات مصرية', 'قرش', 'قروش', 100],
  SAR: ['ر.س', 'ريال سعودي', 'ريالات سعودية', 'هللة', 'هللات', 100],
  AED: ['د.إ', 'درهم إماراتي', 'دراهم إماراتية', 'فلس', 'فلوس', 100],
  KWD: ['د.ك', 'دينار كويتي', 'دنانير كويتية', 'فلس', 'فلوس', 1000],
  QAR: ['ر.ق', 'ريال قطري', 'ريالات قطرية', 'درهم', 'دراهم', 100],
  BHD: ['د.ب', 'دينار بحريني', 'دنانير بحرينية', 'فلس', 'فلوس', 1000],
  OMR: ['ر.ع', 'ريال عماني', 'ريالات عمانية', 'بيسة', 'بيسات', 1000],
  JOD: ['د.أ', 'دينار أردني', 'دنانير أردنية', 'قرش', 'قروش', 100],
  USD: ['$', 'دولار أمريكي', 'دولارات أمريكية', 'سنت', 'سنتات', 100],
  EUR: ['€', 'يورو', 'يورو', 'سنت', 'سنتات', 100],
  GBP: ['£', 'جنيه إسترليني', 'جنيهات إسترلينية', 'بنس', 'بنسات', 100],
}

/** The currencies with Arabic names, by ISO code. */
export const CURRENCY_METADATA: Readonly<Record<string, CurrencyUnits>> = Object.fromEntries(
  Object.entries(NAMES).map(([code, [symbolAr, majorSg, majorPl, minorSg, minorPl, factor]]) => [
    code,
    { symbolAr, symbolEn: code, majorSg, majorPl, minorSg, minorPl, factor },
  ]),
)

/** Currencies without names here that have 1000 minor units. */
const IN_THOUSANDTHS = ['LYD', 'TND']

/** The names of a currency. A currency without names here is called by its code. */
export function currencyUnits(code: string): CurrencyUnits {
  const unnamed = {
    symbolAr: code,
    symbolEn: code,
    majorSg: code,
    majorPl: code,
    minorSg: 'وحدة فرعية',
    minorPl: 'وحدات فرعية',
    factor: IN_THOUSANDTHS.includes(code) ? 1000 : 100,
  }
  return CURRENCY_METADATA[code] ?? unnamed
}

/** The usual number of decimals of amounts, such as 3 for a dinar of 1000 fils. */
export const currencyDecimals = (code: unknown): number =>
  Math.log10(currencyUnits(textOf(code).toUpperCase()).factor)

const EGYPT = ['eg', 'egy']

/** Whether Egyptian rules apply to a company. If it names no country, its currency decides. */
export function isEgyptCompany(company: { country?: unknown; currency?: unknown }): boolean {
  const country = textOf(company.country).toLowerCase()
  if (country) return EGYPT.includes(country) || country.includes('egypt') || country.includes('مصر')
  return (textOf(company.currency).toUpperCase() || 'EGP') === 'EGP'
}
