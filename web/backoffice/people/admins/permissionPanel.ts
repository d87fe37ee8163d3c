/** The permissions of an administrator, as check boxes or for reading only. */
import type { CatalogueCategory, CatalogueEntry } from '../../../../src/backoffice/people/catalogue.ts'
import { badge } from '../../../frame/lists/wording.ts'
import { type ActEvent, act, type Html, html, icon, render } from '../../../kit/index.ts'
import { tickButtons, tickedIn } from './boxes.ts'

/**
 * With `readOnly` the panel has no boxes, buttons or listener, so `tickedIn` finds nothing in it.
 */
interface PermissionPanel {
  /** Keeps the names of the boxes different from those in other dialogs. */
  prefix: string
  catalog: readonly CatalogueCategory[]
  /** The keys that the administrator has; "*" stands for all of them. */
  granted: readonly string[]
  readOnly?: boolean
}

/** One card for each category, without the permissions that are reserved for the primary administrator. */
export function permissionPanel({ prefix, catalog, granted, readOnly = false }: PermissionPanel): Html {
  // With "*" every offered box is ticked. Reading the form then gives the keys of these boxes and
  // not "*".
  const isHeld = ({ key }: CatalogueEntry) => granted.includes('*') || granted.includes(key)
  // Both functions take an entry and whether it is held, so the list below can call either.
  // `boxFor` is given the shared name of the boxes beforehand.
  const entry = readOnly ? readEntry : boxFor(`${prefix}admin_permissions`)
  // One listener serves all cards, because `change` events bubble up to the panel. Restricted
  // entries are removed before counting: of 12 permissions with 2 restricted and 3 others held,
  // the badge says 3 / 10.
  return html`<div class="permission-panel" ${!readOnly && act('change', countTicks)}>${catalog.map(
    (category) => {
      const offered = category.permissions.filter(({ is_restricted }) => !is_restricted)
      const count = readOnly ? heldBadge : tickedBadge
      return html`<details class="permission-category" data-boxes open>
      <summary>${icon(category.icon)}<h4>${category.title_ar}</h4>
        <span class="permission-count">${count(offered.filter(isHeld).length, offered.length)}</span>
        ${icon('down')}</summary>
      ${!readOnly && html`<p class="permission-ticks">${tickButtons()}</p>`}
      <div class="permission-list">${offered.map((one) => entry(one, isHeld(one)))}</div></details>`
    },
  )}</div>`
}

/**
 * Having none ticked is neutral here, because the choice is still being made.
 */
const tickedBadge = (count: number, all: number): Html =>
  badge(`${count} / ${all} صلاحيات محددة`, count > 0 ? 'success' : 'info')

/**
 * Having none is shown as 'danger', since this badge states what the administrator really has.
 */
const heldBadge = (count: number, all: number): Html =>
  badge(`${count} / ${all} صلاحيات مصرحة`, count > 0 ? 'success' : 'danger')

/**
 * Takes the name first and returns the function that draws a single box. The value is the key,
 * which is what `tickedIn` returns later.
 */
const boxFor =
  (name: string) =>
  ({ key, label_ar, description_ar }: CatalogueEntry, isTicked: boolean): Html =>
    html`<label class="check"><input type="checkbox" name="${name}" value="${key}" ${isTicked && html`checked`}
      ><span>${label_ar}<small class="cell-note">${description_ar}</small></span></label>`

const readEntry = ({ label_ar }: CatalogueEntry, isHeld: boolean): Html =>
  html`<p class="signed ${isHeld ? 'strong' : 'text-soft'}">${icon(isHeld ? 'check' : 'close')}${label_ar}</p>`

/**
 * Recounts every card and not just the changed one. The button above the panel ticks boxes in all
 * cards but fires a single event, on the first box, so the other counts would otherwise stay old.
 */
function countTicks({ currentTarget: panel }: ActEvent<'change'>): void {
  for (const category of panel.querySelectorAll('.permission-category')) {
    // The check boxes are the only inputs within a card, so this equals the number of offered
    // permissions.
    const all = category.querySelectorAll('input').length
    const count = category.querySelector('.permission-count')
    // Replaces the content of the badge alone. The boxes are not drawn again and keep their ticks.
    if (count) render(count, tickedBadge(tickedIn(category).length, all))
  }
}
