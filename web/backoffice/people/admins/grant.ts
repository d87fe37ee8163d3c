/** The part of a form with the permissions and companies of an administrator. */
import type { CatalogueCategory } from '../../../../src/backoffice/people/catalogue.ts'
import { type Failure, type Html, html, icon, refused } from '../../../kit/index.ts'
import { tickButtons, tickedIn } from './boxes.ts'
import { type AssignableCompany, companyChecklist } from './companyChecklist.ts'
import { permissionPanel } from './permissionPanel.ts'

/**
 * The texts that differ between creating an administrator and editing one. The markup around them
 * is the same for both.
 */
export interface GrantWords {
  scope: string
  /** Explains the two choices of the scope. */
  all: string
  selected: string
  noCompanies: string
  permissions: string
  tickAll: string
  /**
   * Placed between the heading and the permission cards.
   */
  note?: Html
}

/**
 * The values with which the form starts. `assigned` holds ids from `companies`, and `granted`
 * holds keys from `catalog`.
 */
interface GrantFields {
  prefix: string
  words: GrantWords
  /** Whether the administrator may access all companies. */
  isUnconfined: boolean
  companies: readonly AssignableCompany[]
  assigned: readonly string[]
  catalog: readonly CatalogueCategory[]
  granted: readonly string[]
}

/**
 * Builds the fields that `readGrant` reads back. That function finds them by the classes
 * `grant-scope`, `company-checklist` and `permission-panel`, so these must change in both places
 * together.
 */
export function grantFields({
  prefix,
  words,
  isUnconfined,
  companies,
  assigned,
  catalog,
  granted,
}: GrantFields): Html {
  // Checks exactly one of the two buttons. With `isUnconfined` false, SELECTED gives false ===
  // false and is checked, while ALL gives false === true and is not.
  const choice = (value: 'ALL' | 'SELECTED', title: string, meaning: string) =>
    html`<label class="check"><input type="radio" name="${prefix}admin_scope" value="${value}"
      ${isUnconfined === (value === 'ALL') && html`checked`}><span><strong>${title}</strong> — ${meaning}</span></label>`
  // The `data-boxes` of the second section encloses those of the cards in the panel. The buttons
  // in its header therefore reach the boxes of every category, and the buttons within a card reach
  // that card alone.
  return html`
    <section class="grant-part grant-scope">
      <h3 class="signed">${icon('company')}${words.scope}</h3>
      ${choice('ALL', 'كافة الشركات والمنشآت (وصول شامل)', words.all)}
      ${choice('SELECTED', 'شركات ومنشآت محددة فقط (وصول مخصص)', words.selected)}
      ${companyChecklist({ prefix, companies, ticked: assigned, emptyText: words.noCompanies })}
    </section>
    <section class="grant-part" data-boxes>
      <header><h3 class="signed">${icon('key')}${words.permissions}</h3>${tickButtons(words.tickAll, 'إلغاء تحديد الكل')}</header>
      ${words.note}
      ${permissionPanel({ prefix, catalog, granted })}
    </section>`
}

interface Grant {
  company_access_scope: 'ALL' | 'SELECTED'
  /** Empty if the scope is ALL, even if companies are ticked. */
  assigned_company_ids: string[]
  permissions: string[]
}

/** Returns the selection, or what is missing in the form. */
export function readGrant(form: HTMLElement): Grant | Failure {
  // Boxes are found by their place and not by their name, so the prefix does not matter here. An
  // empty selection is accepted.
  const permissions = tickedIn(form.querySelector('.permission-panel') as Element)
  // Without a checked SELECTED the scope is ALL, and the ticked companies are left out of the
  // result.
  if (!form.querySelector('.grant-scope [value=SELECTED]:checked'))
    return { company_access_scope: 'ALL', assigned_company_ids: [], permissions }
  const companies = tickedIn(form.querySelector('.company-checklist') as Element)
  // A confined administrator needs at least one company. The caller gets a failure in place of a
  // grant and passes it to the form.
  if (companies.length === 0) return refused('يرجى تحديد شركة واحدة على الأقل عند اختيار نطاق وصول مخصص.')
  return { company_access_scope: 'SELECTED', assigned_company_ids: companies, permissions }
}
