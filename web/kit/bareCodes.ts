import { normalizeArabic } from '../../core/text.ts'

const SEPARATORS = /[\s./_-]+/g

/** Without separators, shorter codes are easily confused, such as "10-12" and "101-2". */
const MIN_LENGTH = 6

/** A normalised text without the separators of codes. */
export const withoutSeparators = (text: string): string => text.replace(SEPARATORS, '')

/**
 * A typed part number without its separators: catalogues and users write "04465-0K240", "04465 0K240" and "044650K240" for
 * the same part. Null if the text is no such code.
 */
export function bareCode(text: string): string | null {
  const bare = withoutSeparators(normalizeArabic(text))
  return bare.length >= MIN_LENGTH && /^[a-z]*\d[a-z\d]*$/.test(bare) ? bare : null
}
