/** Small elements that several screens of the console show. */
import { type Administrator, companiesInScope } from '../../../core/administrators.ts'
import { figureCard } from '../../frame/figureCards.ts'
import { badge } from '../../frame/lists/wording.ts'
import { type Html, html, type IconName, type Insert, icon } from '../../kit/index.ts'

/** Shows whether an account or a company is active. Some lists have their own words for the two states. */
export function statusBadge(
  status: string | null | undefined,
  { active = 'نشط', other = 'معطل' }: { active?: string; other?: string } = {},
): Html {
  return status === 'ACTIVE' ? badge(active, 'success') : badge(other, 'danger')
}

/** The first letter of a name. Its colour tells administrators of the platform from company users. */
function avatar(name: string | null | undefined, kind: 'primary' | 'admin' | 'user' = 'user'): Html {
  const [letter = 'A'] = name?.trim() ?? ''
  return html`<span class="avatar avatar-${kind}" aria-hidden="true">${letter.toUpperCase()}</span>`
}

export function person(
  { name, username }: { name: string; username: string | null },
  kind?: Parameters<typeof avatar>[1],
): Html {
  return html`<span class="user-name">${avatar(name || username, kind)}<span><strong><bdi>${name || username}</bdi></strong>${
    username && html`<small class="cell-note">${signInName(username)}</small>`
  }</span></span>`
}

export const signInName = (username: string): Html => html`<bdi dir="ltr">@${username}</bdi>`

/** Shows which companies an administrator may access: all, or how many. */
export function scopeLabel(
  administrator: Administrator,
  { all = 'كافة المنشآت', some = 'منشأة محددة' }: { all?: string; some?: string } = {},
): Html {
  const companies = companiesInScope(administrator)
  const text = companies ? `${companies.length} ${some}` : all
  return html`<span class="signed">${icon(companies ? 'company' : 'branches')}${text}</span>`
}

interface Figure {
  label: string
  value: Insert
  icon: IconName
  note?: string | Html
}

export const figureCards = (figures: readonly Figure[]): Html =>
  html`<div class="figures">${figures.map(({ label, value, icon: iconName, note }) =>
    figureCard(html`<span class="signed">${icon(iconName)}${label}</span>`, value, note),
  )}</div>`
