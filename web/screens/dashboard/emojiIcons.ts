/** The server sends emoji, which are replaced by the application's own icons. */
import { type Html, type IconName, icon } from '../../kit/index.ts'

const ICONS: Record<string, IconName> = {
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

export const iconForEmoji = (emoji: string, other: IconName): Html => icon(ICONS[emoji] ?? other)
