/**
 * Patterns with the names shown for them. The first match counts: Edge also calls itself Chrome, and Chrome
 * also Safari.
 */
type Names = readonly (readonly [said: RegExp, name: string])[]

const BROWSERS: Names = [
  [/Edg\//, 'Microsoft Edge'],
  [/Chrome\//, 'Google Chrome'],
  [/Firefox\//, 'Mozilla Firefox'],
  [/Safari\//, 'Apple Safari'],
]
const SYSTEMS: Names = [
  [/Windows NT 10\.0/, 'Windows 10/11'],
  [/Windows/, 'Windows'],
  [/Macintosh|Mac OS X/, 'macOS'],
  [/Linux/, 'Linux'],
  [/Android/, 'Android'],
  [/iPhone|iPad/, 'iOS'],
]

/** The user agents of the application's own desktop window. */
const OWN_WINDOW = /Qorvelium Desktop|ZorozirerIdazere/

/** For example "Google Chrome — Windows 10/11". */
export function describeUserAgent(userAgent: string | null | undefined): string {
  if (!userAgent) return 'غير معروف (Unknown Device)'
  if (OWN_WINDOW.test(userAgent)) return 'تطبيق QORVELIUM لسطح المكتب (Desktop App)'
  const nameIn = (names: Names) => names.find(([said]) => said.test(userAgent))?.[1]
  const system = nameIn(SYSTEMS)
  return (nameIn(BROWSERS) ?? 'متصفح ويب (Web Browser)') + (system ? ` — ${system}` : '')
}
