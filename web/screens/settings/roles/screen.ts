/** The permissions of each role, as a matrix of resources and actions. */
import { ROLE_MATRIX_RESOURCES, roleLabel } from '../../../../core/roles.ts'
import type { RolesAnswer, RoleWithKeys } from '../../../../src/company/roles.ts'
import type { Permission } from '../../../../src/db/permissionCatalogue.ts'
import { badge } from '../../../frame/index.ts'
import {
  type ActEvent,
  type Answer,
  act,
  callApi,
  type Html,
  html,
  icon,
  inputField,
  notice,
  openForm,
  render,
  showToast,
  textareaField,
} from '../../../kit/index.ts'
import { addMembers } from '../../../shell/modules.ts'
import { ROLE_MATRIX_ACTIONS, ROLE_MATRIX_MODULES } from '../../../shell/permissionBoxes.ts'
import { confirmLeaving } from '../../../shell/typedInput.ts'
import { drawLoaded } from '../loading.ts'
import { sendPageForm } from '../pageForm.ts'
import { applyChanges, type GrantChanges, grantChanges, groupPermissions, type Resource } from '../rights.ts'

let _matrixRoles: readonly RoleWithKeys[] = []
let _allPerms: readonly Permission[] = []
let _activeMatrixRoleId: string | undefined
let systemRolesLock: string | null = null
let shown: HTMLElement

async function renderRolesPermissionsView(view: HTMLElement): Promise<void> {
  shown = view
  await drawLoaded<{ answer: RolesAnswer }>(view, {
    wait: 'جاري تحميل الأدوار ومصفوفة الصلاحيات...',
    paths: { answer: 'roles' },
    draw({ answer }) {
      _matrixRoles = answer.roles
      _allPerms = answer.allPermissions
      systemRolesLock = answer.systemRolesLock
      // The third role of a new company is the accountant. A refresh keeps the chosen role.
      if (!isShown(view) || !activeRole()) _activeMatrixRoleId = (answer.roles[2] ?? answer.roles[0])?.id
      return html`<div class="screen roles">
        <section class="card">
          <header class="card-header"><h2 class="card-title">الأدوار المُعدّة</h2>
            <button type="button" class="btn btn-sm" ${act('click', openCreateRoleModal)}>${icon('plus')}دور مخصص</button></header>
          <nav class="role-list">${roleList()}</nav>
        </section>
        <div class="role-matrix">${matrixCard()}</div>
      </div>`
    },
  })
}

const isShown = (view: HTMLElement): boolean => view.querySelector('.role-matrix') !== null

const activeRole = (): RoleWithKeys | undefined => _matrixRoles.find(({ id }) => id === _activeMatrixRoleId)

const roleList = (): Html[] =>
  _matrixRoles.map((role) => {
    const isActive = role.id === _activeMatrixRoleId
    return html`<button type="button" class="role-entry" ${isActive && html`aria-current="true"`} ${act('click', selectMatrixRole, role.id)}>
      <span><b>${roleLabel(role).ar}</b><small class="cell-note">${role.is_system ? 'دور نظامي أساسي' : 'دور مخصص'}</small></span>
      ${badge(String(role.permissions.length), role.is_system ? 'info' : 'success')}</button>`
  })

/** Asks before discarding unsaved changes to the current role. */
function selectMatrixRole(id: string): void {
  if (id === _activeMatrixRoleId || !confirmLeaving()) return
  _activeMatrixRoleId = id
  redraw('.role-list', html`${roleList()}`)
  redraw('.role-matrix', matrixCard())
}

function redraw(selector: string, content: Html): void {
  const place = shown.querySelector(selector)
  if (place) render(place, content)
}

function matrixCard(): Html {
  const role = activeRole()
  const lock = role?.is_system ? systemRolesLock : null
  return html`<form class="card" novalidate ${act('submit', saveMatrixPermissions)}>
    <header class="card-header">
      <div class="card-title"><h2>${role ? `صلاحيات ${roleLabel(role).ar}` : 'مصفوفة الصلاحيات'}</h2>
        <p class="cell-note">تطبيق الصلاحيات التفصيلية حسب الوحدة والمورد والإجراء</p></div>
      ${role && !lock && html`<button type="submit" class="btn btn-primary">حفظ الصلاحيات (${roleLabel(role).ar})</button>`}
    </header>
    ${lock && notice('warning', 'lock', html`${lock}`, html`<button type="button" class="btn" ${act('click', openCreateRoleModal)}>${icon('plus')}دور مخصص</button>`)}
    ${role?.code === 'COMPANY_ADMIN' && notice('info', 'shield', html`مدير الشركة يملك جميع الصلاحيات دائماً، أياً كانت المربعات المحددة هنا.`)}
    ${role && matrixTable(new Set(role.permissions), lock !== null)}
  </form>`
}

const matrixTable = (held: ReadonlySet<string>, isLocked: boolean): Html =>
  html`<div class="table-wrap"><table class="table matrix">
    <thead><tr><th>الوحدة والمورد</th>${ROLE_MATRIX_ACTIONS.map(({ label }) => html`<th>${label}</th>`)}</tr></thead>
    ${groupPermissions(_allPerms).map(
      ({ key, resources }) => html`<tbody>
        <tr class="matrix-module"><th colspan="${ROLE_MATRIX_ACTIONS.length + 1}">${ROLE_MATRIX_MODULES[key] ?? `الوحدة: ${key}`}</th></tr>
        ${resources.map((resource) => matrixRow(resource, held, isLocked))}</tbody>`,
    )}</table></div>`

function matrixRow({ key, permissions }: Resource, held: ReadonlySet<string>, isLocked: boolean): Html {
  const name = ROLE_MATRIX_RESOURCES[key]?.ar ?? key
  return html`<tr><th>${name}</th>${ROLE_MATRIX_ACTIONS.map(({ key: action, label }) => {
    const permission = permissions.find((one) => one.action === action)
    if (!permission) return html`<td class="matrix-none">—</td>`
    return html`<td><input type="checkbox" value="${permission.id}" aria-label="${label}: ${name}"
      ${held.has(permission.id) && html`checked`} ${isLocked && html`disabled`}></td>`
  })}</tr>`
}

async function saveMatrixPermissions({ currentTarget: form }: ActEvent<'submit'>): Promise<void> {
  const role = activeRole()
  if (!role) return
  const changes = grantChanges(
    [...form.querySelectorAll<HTMLInputElement>('.matrix input')],
    role.permissions,
  )
  if (!(await sendPageForm(form, () => changeRole(role, changes)))) return
  redraw('.role-list', html`${roleList()}`)
  showToast('تم حفظ وتحديث صلاحيات الدور بنجاح.', 'success')
}

async function changeRole(role: RoleWithKeys, changes: GrantChanges): Promise<Answer<unknown>> {
  const latest = await callApi<RolesAnswer>('GET', 'tenant/roles')
  if (!latest.ok || changes.given.size + changes.taken.size === 0) return latest
  const stored = latest.data.roles.find(({ id }) => id === role.id)?.permissions ?? []
  const permissions = applyChanges(changes, stored)
  const answer = await callApi('PUT', `tenant/roles/${role.id}/permissions`, { permissions })
  if (answer.ok) role.permissions = permissions
  return answer
}

async function openCreateRoleModal(): Promise<void> {
  if (!confirmLeaving()) return
  redraw('.role-matrix', matrixCard())
  const created = await openForm<{ name: string; description: string }, { id: string }>({
    title: 'إنشاء دور مخصص',
    icon: 'shield',
    body: html`
      ${inputField({ id: 'name', label: 'اسم الدور', required: true, more: html`placeholder="مثال: مراقب جودة"` })}
      ${textareaField({ id: 'description', label: 'الوصف', more: html`placeholder="اكتب وصفاً مختصراً لمهام وصلاحيات هذا الدور..."` })}`,
    submit: { label: 'إنشاء الدور', busy: 'جاري الحفظ...' },
    onSubmit: ({ name, description }) =>
      callApi('POST', 'tenant/roles', { name: name.trim(), description: description.trim() }),
    done: 'تم إنشاء الدور بنجاح. يمكنك الآن تعيين الصلاحيات التفصيلية.',
  })
  if (!created) return
  _activeMatrixRoleId = created.data.id
  await renderRolesPermissionsView(shown)
  shown.querySelector('.role-entry[aria-current]')?.scrollIntoView({ block: 'nearest' })
}

export const members = addMembers({ renderRolesPermissionsView, openCreateRoleModal })
