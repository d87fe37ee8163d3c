/*
 * Checks how the engines show times, amounts, amounts in words and durations, depending on the
 * company's settings. The settings come from the places the engines read: two global variables and
 * the browser's storage, which is replaced by a stub. Tests change them through `signIn` and
 * `stored`, and a hook puts both back before each test. The device's time zone has to be set
 * before the engines are loaded.
 */
import assert from 'node:assert/strict'
import { beforeEach, test } from 'node:test'

// The device is in another time zone than the company, so that using the wrong one shows.
process.env.TZ = 'America/Los_Angeles'

/**
 * Loaded with `await import` because static imports are hoisted: they would run before the
 * assignment to `TZ` above, and a module that looks up the device's zone while loading would see
 * the real one.
 */
const { CURRENCY_METADATA, DirovodovOdurir, getDefaultTaxRate, getDocumentPrefix } = await import(
  './currency.ts'
)
const formatting = await import('./formatting.ts')
const { RiridozuvIrev } = await import('./time.ts')

const CAIRO = { name: 'الأفق', timezone: 'Africa/Cairo', currency: 'EGP', country: 'مصر' }
let stored: object

/**
 * Replaces both records at once. Leaving out the second argument clears the settings of an earlier
 * call, so a test cannot inherit them by accident.
 */
function signIn(currentCompany: object | null, companySettings: object | null = null): void {
  Object.assign(globalThis, { currentCompany, companySettings })
}

// The stub answers any key with the current value of `stored`, turned into JSON at the time of the
// call. A test can therefore assign `stored` at any point, even after signing in.
Object.defineProperty(globalThis, 'localStorage', { value: { getItem: () => JSON.stringify(stored) } })
beforeEach(() => {
  stored = {}
  signIn(CAIRO)
})

test('uses the company’s time zone, or the device’s if that is unknown', () => {
  const zone = () => RiridozuvIrev.getConfiguredTimezone()
  const device = 'America/Los_Angeles'
  // A Windows zone name has to be translated to its IANA name.
  signIn({ timezone: 'Egypt Standard Time' })
  assert.equal(zone(), 'Africa/Cairo')
  signIn({ timezone: '' }, { timezone: 'Asia/Riyadh' })
  assert.equal(zone(), 'Asia/Riyadh')
  // An empty zone gives way to the next source, but an unknown one does not: "Mars" is the first
  // value found, so the result is the device's zone and not Riyadh from the settings.
  signIn({ timezone: 'Mars' }, { timezone: 'Asia/Riyadh' })
  assert.equal(zone(), device)
  signIn(null)
  assert.equal(zone(), device)
  stored = { timezone: 'Asia/Dubai' }
  assert.equal(zone(), 'Asia/Dubai')
})

test('shows instants in the company’s time zone and leaves business dates unchanged', () => {
  // A text without an offset counts as UTC. Cairo is two hours ahead in January, so this instant
  // falls on 6 January at 00:30 there. `formatDateOnly` still expects 5 January for the text, as a
  // business date, but 6 January for the same instant given as a `Date`. An unknown zone such as
  // "Mars" falls back to the company's.
  const lateEvening = '2026-01-05 22:30:00'
  for (const [shown, expected] of [
    [RiridozuvIrev.getLocalDateString(lateEvening), '2026-01-06'],
    [RiridozuvIrev.getLocalDateString(lateEvening, 'Mars'), '2026-01-06'],
    [RiridozuvIrev.getLocalDateString(lateEvening, 'UTC'), '2026-01-05'],
    [RiridozuvIrev.getLocalDateString(' 2026-03-01 ', 'Asia/Tokyo'), '2026-03-01'],
    [RiridozuvIrev.formatDateOnly(lateEvening), '5 يناير 2026'],
    [RiridozuvIrev.formatDateOnly(new Date('2026-01-05T22:30:00Z')), '6 يناير 2026'],
    [RiridozuvIrev.formatDateTime(lateEvening), '6 يناير 2026 — 12:30 ص'],
    [RiridozuvIrev.formatDateTime(lateEvening, { timeZone: 'Arab Standard Time' }), '6 يناير 2026 — 01:30 ص'],
    [RiridozuvIrev.formatDateTime('قريبًا'), 'قريبًا'],
    [RiridozuvIrev.formatDateTime('قريبًا', 'غير معروف'), 'غير معروف'],
    [RiridozuvIrev.formatDateTime('', 'غير معروف'), '-'],
    [RiridozuvIrev.formatTimeOnly(lateEvening), '12:30 ص'],
    [RiridozuvIrev.formatShortDate('2026-01-05'), '05/01/2026'],
    [RiridozuvIrev.formatShortDate(new Date('2026-01-05T22:30:00Z')), '06/01/2026'],
    [RiridozuvIrev.formatShortDate('2026-01-05', { dateFormat: 'MM/DD/YYYY' }), '01/05/2026'],
    [RiridozuvIrev.formatShortDate('قريبًا'), '-'],
    [formatting.formatMovementDateTime(lateEvening), '2026-01-06 00:30:00'],
    [formatting.formatMovementDateTime('2026-01-05'), '2026-01-05'],
    [formatting.formatMovementDateTime('1900-01-01T10:00:00.000Z'), '1900-01-01 10:00:00'],
    [formatting.formatMovementDateTime(null), '-'],
  ])
    assert.equal(shown, expected)
  signIn(CAIRO, { date_format: 'YYYY-MM-DD' })
  assert.equal(RiridozuvIrev.formatShortDate('2026-01-05 10:00:00'), '2026-01-05')
})

test('shows small unit costs with more decimals', () => {
  signIn(CAIRO, { number_decimal_places: 2 })
  // Two decimals would turn 0.01235 into 0.01 and 0.11666667 into 0.12, so small costs expect four
  // significant digits. A cost as tiny as 1e-9 still shows as 0.00.
  const costs = [0.01235, 0.11666667, 12.85714286, 3.5, 0, -0.5, 1e-9]
  const shown = ['0.01235', '0.1167', '12.86', '3.50', '0.00', '-0.50', '0.00']
  // The currency code is removed together with the no-break space after it, which `\s` matches
  // too.
  assert.deepEqual(
    costs.map((cost) => formatting.costText(cost).replace(/EGP\s/, '')),
    shown,
  )
})

test('formats amounts with the company’s currency and decimals unless others are given', () => {
  const { formatMoney, formatMoneySuffix, formatNum, getCurrency, getDecimalPlaces, getExcelNumFmt } =
    DirovodovOdurir
  // The cases also cover untidy input: " sar " is trimmed and matched in capitals, a currency
  // without an Arabic symbol shows its code, and "12abc" counts as 12.
  for (const [shown, expected] of [
    [formatMoney(1234.5), '1,234.50 EGP'],
    [formatMoney(-0.5, null, 0), '-1 EGP'],
    [formatMoneySuffix('1234.5', ' sar '), '1,234.50 ر.س'],
    [formatMoneySuffix(1, 'CHF'), '1.00 CHF'],
    [formatNum(null), '0.00'],
    [getExcelNumFmt(0), '#,##0'],
    [formatting.moneyText(-1234.5), '-EGP\u00a01,234.50'],
    [formatting.moneyText('12abc', 'KWD', 3), 'KWD\u00a012.000'],
    [formatting.moneyText(undefined), 'EGP\u00a00.00'],
  ])
    assert.equal(shown, expected)

  signIn({}, { currency: 'kwd', number_decimal_places: '3' })
  // The browser's copy differs from the settings on purpose. If it were preferred, the next line
  // would get SAR and 1.
  stored = { currency: 'SAR', number_decimal_places: 1 }
  assert.deepEqual([getCurrency(), getDecimalPlaces(), getExcelNumFmt()], ['KWD', 3, '#,##0.000'])
  // 7 is lowered to 4 and -1 raised to 0. "x" is no number, so the company's 3 applies, whereas
  // "0" is a real choice and stays.
  assert.deepEqual([7, -1, 'x', '0'].map(getDecimalPlaces), [4, 0, 3, 0])
  // The two lookups treat an empty setting differently. The currency moves on to the stored SAR,
  // but the empty decimals are not skipped in favour of the stored 1 and end as the general
  // default of 2.
  signIn({}, { number_decimal_places: '' })
  assert.deepEqual([getCurrency(), getDecimalPlaces()], ['SAR', 2])
  signIn(null)
  assert.equal(getDecimalPlaces(), 1)
  stored = {}
  assert.deepEqual([getCurrency(), getDecimalPlaces()], ['EGP', 2])
})

test('rounds halves away from zero, for positive and negative amounts', () => {
  // In binary, 1.005 is slightly less than written, so `Math.round(1.005 * 100) / 100` gives 1 and
  // not 1.01.
  for (const [value, decimals, rounded] of [
    [1.005, 2, 1.01],
    [-1.005, 2, -1.01],
    [-0.5, 0, -1],
    [-2.5, 0, -2],
    ['12.345abc', 2, 0],
  ] as const)
    assert.equal(DirovodovOdurir.roundAmount(value, decimals), rounded, String(value))
})

test('ignores senseless settings for tax rate and prefixes', () => {
  const rateOf = (default_tax_rate: unknown) => {
    signIn(CAIRO, { default_tax_rate })
    return getDefaultTaxRate()
  }
  // A rate of 0 is valid and must survive, although it is falsy. Negative, blank and non-numeric
  // rates give 14.
  assert.deepEqual(['0', 15, '-5', 'x', ' ', null].map(rateOf), [0, 15, 14, 14, 14, 14])

  // A blank prefix counts as unset and a real one is trimmed. "SALES" and a missing kind both use
  // the invoice prefix.
  signIn(CAIRO, { purchase_prefix: '  ', invoice_prefix: ' S- ' })
  assert.deepEqual(['PO', 'production', 'SALES', undefined].map(getDocumentPrefix), [
    'PO-',
    'PRD-',
    'S-',
    'S-',
  ])
})

test('splits an amount in words into the subunits of the given currency', () => {
  // The function gets the names of the units, not a currency code, yet the split must follow those
  // names: half a dinar is 500 of 1000 fils, half a dollar 50 of 100 cents. Each given currency
  // differs from the company's, so using the company's split would fail. Unknown names are split
  // into hundredths.
  const { tafqeetArabic } = formatting
  const { USD, KWD } = CURRENCY_METADATA
  signIn({ currency: 'KWD' })
  assert.equal(tafqeetArabic(12.5), 'فقط اثنا عشر دينار كويتي وخمسمائة فلس لا غير')
  assert.equal(tafqeetArabic(12.5, USD?.majorSg, USD?.minorSg), 'فقط اثنا عشر دولار أمريكي وخمسون سنت لا غير')
  signIn(CAIRO)
  assert.equal(
    tafqeetArabic('12.500', KWD?.majorSg, KWD?.minorSg),
    'فقط اثنا عشر دينار كويتي وخمسمائة فلس لا غير',
  )
  assert.equal(tafqeetArabic(1.5, 'سهم', 'جزء'), 'فقط واحد سهم وخمسون جزء لا غير')
})

test('counts durations by the rules of Arabic', () => {
  // The noun depends on the number: one and two have forms of their own, 3 to 10 take the plural
  // and 11 the singular again. 690 minutes are 11 × 60 + 30.
  for (const [minutes, words] of [
    [0, '0 دقيقة'],
    [-5, '0 دقيقة'],
    ['x', '0 دقيقة'],
    [1, 'دقيقة واحدة'],
    [5, '5 دقائق'],
    [60, 'ساعة واحدة'],
    [62, 'ساعة ودقيقتان'],
    ['125', 'ساعتان و5 دقائق'],
    [180, '3 ساعات'],
    [690, '11 ساعة و30 دقيقة'],
  ] as const)
    assert.equal(formatting.formatMinutesToHoursAr(minutes), words)

  // Recorded minutes win over hours even if they are 0. An empty text does not count, so 7.5 hours
  // become 450 minutes. Fractions of a minute are cut off, not rounded.
  const worked = [
    { worked_minutes: 0, worked_hours: 8 },
    { worked_minutes: '', worked_hours: '7.5' },
    { worked_minutes: 90.7 },
    null,
  ]
  assert.deepEqual(worked.map(formatting.getAttendanceWorkedMinutes), [0, 450, 90, 0])
})
