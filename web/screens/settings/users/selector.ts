/** The checkboxes for the permissions that a user has in addition to those of the role. */
import { normalizeArabic } from '../../../../core/text.ts'
import type { RoleWithKeys } from '../../../../src/company/roles.ts'
import type { Permission } from '../../../../src/db/permissionCatalogue.ts'
import { type ActEvent, act, type Html, html, icon } from '../../../kit/index.ts'
import { toggleAllUserPerms, toggleModulePerms, updatePermCounter } from '../../../shell/permissionBoxes.ts'
import { type GrantChanges, grantChanges, groupPermissions, type Resource } from '../rights.ts'
import { ACTIONS, MODULES, RESOURCES } from './words.ts'

/** Nothing uses the permissions for projects yet. Stored grants of them are kept. */
const isOffered = ({ module }: Permission): boolean => module !== 'projects'

export function buildPermissionsSelectorHtml(
  catalogue: readonly Permission[],
  direct: readonly string[],
): Html {
  const own = new Set(direct)
  return html`<section class="rights" ${act('change', updatePermCounter)}>
    <header><h3>${icon('shield')}تخصيص صلاحيات المستخدم المباشرة (تحكم المدير)</h3>
      <span class="badge badge-info" id="perm-counter-badge"></span></header>
    <p class="field-hint">المربعات المقفلة يمنحها الدور المختار، وتتغير معه. حدد هنا ما يزيد عليها لهذا المستخدم وحده.</p>
    <div class="toolbar">
      <input type="search" class="input" aria-label="بحث في الصلاحيات" placeholder="بحث في الصلاحيات بالاسم أو الوحدة..."
        ${act('input', searchTyped)}>
      <button type="button" class="btn btn-sm" ${act('click', toggleAllUserPerms, true)}>تحديد الكل</button>
      <button type="button" class="btn btn-sm" ${act('click', toggleAllUserPerms, false)}>إلغاء الكل</button>
    </div>
    <div class="rights-list">${groupPermissions(catalogue.filter(isOffered)).map(
      ({ key, resources }) => html`<section class="rights-module">
        <header><h4>${icon('folder')}${MODULES[key] ?? key}</h4>
          <button type="button" class="btn btn-sm btn-quiet" ${act('click', toggleModulePerms, key)}>تحديد / إلغاء الوحدة</button></header>
        ${resources.map((resource) => resourceRow(resource, own))}</section>`,
    )}</div>
  </section>`
}

function resourceRow({ key, permissions }: Resource, own: ReadonlySet<string>): Html {
  const name = RESOURCES[key] ?? key
  return html`<div class="perm-resource-row" role="group" aria-label="${name}"><span>${name}</span><div class="check-row">${permissions.map(
    ({ id, module, action }) => html`<label class="check"><input type="checkbox" class="user-perm-checkbox"
      value="${id}" data-mod="${module}" ${own.has(id) && html`checked data-own`}>${ACTIONS[action] ?? action.toUpperCase()}</label>`,
  )}</div></div>`
}

const searchTyped = ({ target }: ActEvent<'input'>) => filterUserPerms((target as HTMLInputElement).value)

/** Shows only the resources that match. Hidden checkboxes keep their state. */
function filterUserPerms(query: string): void {
  const wanted = normalizeArabic(query)
  for (const module of document.querySelectorAll<HTMLElement>('.rights-module')) {
    const rows = [...module.querySelectorAll<HTMLElement>('.perm-resource-row')]
    for (const row of rows) row.hidden = !normalizeArabic(row.textContent).includes(wanted)
    module.hidden = rows.every(({ hidden }) => hidden)
  }
}

const boxesIn = (form: HTMLElement) => [...form.querySelectorAll<HTMLInputElement>('.user-perm-checkbox')]

/**
 * Checks and locks the permissions of the chosen role. The user's own ones come back when their checkbox is unlocked.
 */
export function followRole(form: HTMLElement, role: RoleWithKeys | undefined): void {
  const given = new Set(role?.permissions)
  for (const box of boxesIn(form)) {
    if (!box.disabled) box.toggleAttribute('data-own', box.checked)
    // Administrators have all permissions, including those that their role does not list.
    box.disabled = role?.code === 'COMPANY_ADMIN' || given.has(box.value)
    box.checked = box.disabled || 'own' in box.dataset
  }
  updatePermCounter()
}

/** The changes to the permissions that the user has in addition to the role. Locked checkboxes belong to the role. */
export const changedGrants = (form: HTMLElement, direct: readonly string[]): GrantChanges =>
  grantChanges(
    boxesIn(form).filter(({ disabled }) => !disabled),
    direct,
  )
