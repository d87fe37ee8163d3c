/** Arabic nouns with their forms for two and for three to ten. */
const NOUNS = {
  ساعة: ['ساعتان', 'ساعات'],
  دقيقة: ['دقيقتان', 'دقائق'],
  يوم: ['يومان', 'أيام'],
  ملف: ['ملفان', 'ملفات'],
  سجل: ['سجلان', 'سجلات'],
  مستخدم: ['مستخدمان', 'مستخدمين'],
} as const satisfies Record<string, readonly [two: string, few: string]>

/**
 * A number with its noun in the form that Arabic requires: "ملف واحد", "ملفان", "4 ملفات", "11 ملفاً", "100
 * ملف".
 */
export function counted(count: number, noun: keyof typeof NOUNS): string {
  const [two, few] = NOUNS[noun]
  const isFeminine = noun.endsWith('ة')
  if (count === 1) return `${noun} ${isFeminine ? 'واحدة' : 'واحد'}`
  if (count === 2) return two
  if (count >= 3 && count <= 10) return `${count} ${few}`
  return `${count} ${noun}${count % 100 > 10 && !isFeminine ? 'اً' : ''}`
}

/** Like `counted`, but after a preposition, which changes the form for two: "بعد دقيقتين". */
export const countedAfter = (preposition: string, ...what: Parameters<typeof counted>): string =>
  `${preposition} ${counted(...what).replace(/ان$/, 'ين')}`
