import { textOf } from './text.ts'

export interface CurrencyUnits {
  /** Stands after amounts. */
  symbolAr: string
  symbolEn: string
  /** The main unit, as one and as many. */
  majorSg: string
  majorPl: string
  minorSg: string
  minorPl: string
  /** How many minor units make a main one. */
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

/** The currencies that have Arabic names here, by their ISO codes. */
export const CURRENCY_METADATA: Readonly<Record<string, CurrencyUnits>> = Object.fromEntries(
  Object.entries(NAMES).map(([code, [symbolAr, majorSg, majorPl, minorSg, minorPl, factor]]) => [
    code,
    { symbolAr, symbolEn: code, majorSg, majorPl, minorSg, minorPl, factor },
  ]),
)

/** How a currency is called. One without names here goes by its code. */
export function currencyUnits(code: string): CurrencyUnits {
  const [majorSg, majorPl] = [code, code]
  const unnamed = { majorSg, majorPl, minorSg: 'وحدة فرعية', minorPl: 'وحدات فرعية', factor: 100 }
  return CURRENCY_METADATA[code] ?? { symbolAr: code, symbolEn: code, ...unnamed }
}

const EGYPT = ['eg', 'egy']

/** Whether the rules of Egypt hold for a company. Where it names no country, its currency tells. */
export function isEgyptCompany(company: { country?: unknown; currency?: unknown }): boolean {
  const country = textOf(company.country).toLowerCase()
  if (country) return EGYPT.includes(country) || country.includes('egypt') || country.includes('مصر')
  return (textOf(company.currency).toUpperCase() || 'EGP') === 'EGP'
}
