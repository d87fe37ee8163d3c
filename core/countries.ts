/** The countries to choose from, with their currencies and time zones. */
import { CURRENCY_METADATA } from './currency.ts'

interface Choice {
  id: string
  name: string
}

type Country = [country: string, name: string, currency: string, timezone: string, city: string]

const COUNTRIES: readonly Country[] = [
  ['Egypt', 'مصر', 'EGP', 'Africa/Cairo', 'القاهرة'],
  ['Saudi Arabia', 'المملكة العربية السعودية', 'SAR', 'Asia/Riyadh', 'الرياض'],
  ['United Arab Emirates', 'الإمارات العربية المتحدة', 'AED', 'Asia/Dubai', 'دبي'],
  ['Kuwait', 'الكويت', 'KWD', 'Asia/Kuwait', 'الكويت'],
  ['Qatar', 'قطر', 'QAR', 'Asia/Qatar', 'الدوحة'],
  ['Bahrain', 'البحرين', 'BHD', 'Asia/Bahrain', 'المنامة'],
  ['Oman', 'سلطنة عمان', 'OMR', 'Asia/Muscat', 'مسقط'],
  ['Jordan', 'الأردن', 'JOD', 'Asia/Amman', 'عمّان'],
  ['Lebanon', 'لبنان', 'LBP', 'Asia/Beirut', 'بيروت'],
  ['Syria', 'سوريا', 'SYP', 'Asia/Damascus', 'دمشق'],
  ['Palestine', 'فلسطين', 'ILS', 'Asia/Hebron', 'القدس'],
  ['Iraq', 'العراق', 'IQD', 'Asia/Baghdad', 'بغداد'],
  ['Yemen', 'اليمن', 'YER', 'Asia/Aden', 'عدن'],
  ['Sudan', 'السودان', 'SDG', 'Africa/Khartoum', 'الخرطوم'],
  ['Libya', 'ليبيا', 'LYD', 'Africa/Tripoli', 'طرابلس'],
  ['Tunisia', 'تونس', 'TND', 'Africa/Tunis', 'تونس'],
  ['Algeria', 'الجزائر', 'DZD', 'Africa/Algiers', 'الجزائر'],
  ['Morocco', 'المغرب', 'MAD', 'Africa/Casablanca', 'الدار البيضاء'],
  ['Mauritania', 'موريتانيا', 'MRU', 'Africa/Nouakchott', 'نواكشوط'],
]

/** If the country is stored by its Arabic name, the list drops its English id, so that it is offered once. */
export const countries = (stored: string | null): Choice[] =>
  [...COUNTRIES.map(([id, name]) => ({ id, name })), { id: 'Other', name: 'دولة أخرى' }].filter(
    ({ name }) => name !== stored,
  )

export const timezones: Choice[] = [
  ...COUNTRIES.map(([, , , id, city]) => ({ id, name: `${city} (${id})` })),
  { id: 'UTC', name: 'التوقيت العالمي (UTC)' },
]

export function currencies(): Choice[] {
  const names = new Intl.DisplayNames('ar', { type: 'currency' })
  const codes = new Set([...Object.keys(CURRENCY_METADATA), ...COUNTRIES.map(([, , currency]) => currency)])
  return [...codes].map((id) => ({
    id,
    name: `${CURRENCY_METADATA[id]?.majorSg ?? names.of(id) ?? id} (${id})`,
  }))
}
