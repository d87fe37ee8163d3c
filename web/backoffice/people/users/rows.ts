/** The tables of users and administrators, with the actions for each row. */
import { isPrimary } from '../../../../core/administrators.ts'
import type { PlatformUserRow } from '../../../../src/backoffice/people/directory.ts'
import { badge } from '../../../frame/lists/wording.ts'
import { act, type Html, html, icon } from '../../../kit/index.ts'
import { formatDate, person, SA_I18N, statusBadge } from '../../frame/index.ts'
import { openChangeAdminPasswordModal } from '../admins/password.ts'
import { openUserLoginDetailsModal } from './loginDetails.ts'
import { openUserPermissionsModal } from './permissions.ts'
import { isActive } from './state.ts'
import { toggleUserStatus } from './status.ts'

/**
 * The six headings must keep the order of the cells in `userRow`, where `statusCells` supplies two
 * of them. A column added in one place has to be added in the other.
 */
export const userTable = (users: readonly PlatformUserRow[]): Html =>
  table(
    ['المستخدم', 'البريد الإلكتروني للعمل', 'الدور الوظيفي', 'الحالة', 'آخر تسجيل دخول', 'إجراءات التحكم'],
    users.map(userRow),
  )

/**
 * Has seven columns, because `administratorRow` adds a cell for the range of companies before the
 * two from `statusCells`.
 */
export const administratorTable = (administrators: readonly PlatformUserRow[]): Html =>
  table(
    [
      'المسؤول',
      'البريد الإلكتروني',
      'الرتبة والامتيازات',
      'نطاق الشركات',
      'الحالة',
      'آخر تسجيل دخول',
      'الإجراءات',
    ],
    administrators.map(administratorRow),
    'admins-table',
  )

/**
 * Puts ready-made rows under the headings without comparing their numbers of cells. The last
 * heading gets the class `table-actions`, so the column with the buttons has to stay last.
 */
const table = (headings: readonly string[], rows: readonly Html[], look?: string): Html =>
  html`<div class="table-wrap"><table class="table people-table ${look}"><thead><tr>${headings.map(
    (heading, i) =>
      html`<th scope="col" class="${i === headings.length - 1 && 'table-actions'}">${heading}</th>`,
  )}</tr></thead><tbody>${rows}</tbody></table></div>`

/**
 * The buttons carry the values the row was drawn with. `toggleUserStatus` therefore decides from
 * the status seen here, not from a newly loaded one, and the label follows the same status through
 * `isActive`. The empty last argument leaves the company out of the confirmation. A role for which
 * `tRole` gives an empty text falls back to a general label.
 */
const userRow = (user: PlatformUserRow): Html => html`<tr>
  <td>${person(user)}</td>
  <td class="code">${user.email}</td>
  <td>${badge(SA_I18N.tRole(user.role_name) || 'مستخدم تطبيق')}</td>
  ${statusCells(user)}
  <td class="table-actions">
    <button type="button" class="btn btn-sm" title="استعراض بيانات الدخول وإدارة كلمة المرور المؤقتة"
      ${act('click', openUserLoginDetailsModal, user.id)}>${icon('key')}بيانات الدخول</button>
    <button type="button" class="btn btn-sm" title="استعراض الصلاحيات التفصيلية"
      ${act('click', openUserPermissionsModal, user.id)}>${icon('shield')}الصلاحيات</button>
    <button type="button" class="btn btn-sm" title="${isActive(user) ? 'تعطيل الحساب' : 'تفعيل الحساب'}"
      ${act('click', toggleUserStatus, user.id, user.name, user.status, '')}>${
        isActive(user) ? html`${icon('pause')}تعطيل` : html`${icon('play')}تفعيل`
      }</button>
  </td></tr>`

function administratorRow(user: PlatformUserRow): Html {
  // Found once and then used for the look of the person, the rank, the range of companies and the
  // actions, so these cannot disagree within a row. The primary administrator gets no button for
  // changing the password here, just the link to the administrators' screen.
  const isPrimaryAdmin = isPrimary(user)
  return html`<tr>
    <td>${person(user, isPrimaryAdmin ? 'primary' : 'admin')}</td>
    <td><bdi class="people-mail">${user.email}</bdi></td>
    <td>${isPrimaryAdmin ? badge('المسؤول الرئيسي للنظام', 'warning') : badge('مسؤول إداري مفوض', 'info')}</td>
    <td>${scope(user, isPrimaryAdmin)}</td>
    ${statusCells(user)}
    <td class="table-actions">
      <a class="btn btn-sm" href="#/admins" title="إدارة صلاحيات ونطاق الأدمن">${icon('shield')}إدارة الصلاحيات</a>
      ${
        !isPrimaryAdmin &&
        html`<button type="button" class="btn btn-sm" title="تغيير كلمة المرور"
          ${act('click', openChangeAdminPasswordModal, user.id, user.name)}>${icon('key')}كلمة المرور</button>`
      }
    </td></tr>`
}

/** The list does not contain the selected companies. */
const scope = ({ company_access_scope }: PlatformUserRow, isPrimaryAdmin: boolean): Html =>
  isPrimaryAdmin || company_access_scope === 'ALL'
    ? html`<span class="signed">${icon('branches')}كافة الشركات</span>`
    : html`<span class="signed">${icon('company')}شركات مخصصة</span>`

/**
 * Returns two neighbouring cells, status and last sign-in, so both tables need these two headings
 * side by side and in this order. A user who has not signed in yet has no date to format and gets
 * a text instead.
 */
const statusCells = (user: PlatformUserRow): Html => html`<td>${statusBadge(user.status)}</td>
  <td class="people-date">${user.last_login_at ? formatDate(user.last_login_at) : html`<span class="text-soft">لم يسجل الدخول بعد</span>`}</td>`
