/** The server names signs as plain text has them; here they are drawn in the one stroke of all others. */
import { type Html, type IconName, icon } from '../../kit/index.ts'

const SIGNS: Record<string, IconName> = {
  '📈': 'reports',
  '💳': 'people',
  '🛍️': 'sales',
  '📦': 'inventory',
  '⚠️': 'warning',
  '📑': 'document',
  '💵': 'accounting',
  '🏦': 'company',
  '🛒': 'purchasing',
  '📉': 'balance',
  '📝': 'edit',
  '🏭': 'manufacturing',
  '⚙️': 'settings',
}

export const signOf = (sign: string, other: IconName): Html => icon(SIGNS[sign] ?? other)
