/** The list of the company's users. */
import { USER_STATES } from '../../../../core/choices.ts'
import type { RolesAnswer } from '../../../../src/company/roles.ts'
import type { CompanyUser } from '../../../../src/company/users.ts'
import { formatDateTime } from '../../../engines/index.ts'
import { badge } from '../../../frame/index.ts'
import { act, callApi, type Html, html, icon, showToast } from '../../../kit/index.ts'
import { addMembers } from '../../../shell/modules.ts'
import { drawLoaded } from '../loading.ts'
import { openEditDialog, openInviteDialog, signInName } from './dialogs.ts'

/** The roles and permissions that the dialogs offer. */
let roles: RolesAnswer
let shown: HTMLElement

function renderUsersManagementView(view: HTMLElement): Promise<void> {
  shown = view
  return drawLoaded<{ users: CompanyUser[]; roles: RolesAnswer }>(view, {
    wait: 'Loading users...',
    paths: { users: 'users', roles: 'roles' },
    draw(data) {
      roles = data.roles
      return userList(data.users)
    },
  })
}

const userList = (users: readonly CompanyUser[]): Html => html`<div class="screen"><section class="card list">
  <header class="card-header"><h2 class="card-title">إدارة المستخدمين وصلاحيات الوصول المخصصة</h2>
    <button type="button" class="btn btn-primary" ${act('click', openInviteUserModal)}>${icon('plus')}إضافة / دعوة مستخدم جديد</button></header>
  <div class="table-wrap"><table class="table">
    <thead><tr><th>اسم المستخدم</th><th>الاسم الكامل</th><th>البريد الإلكتروني</th><th>المسمى / الدور</th>
      <th>الصلاحيات الممنوحة</th><th>الحالة</th><th>آخر تسجيل دخول</th><th class="table-actions">الإجراءات</th></tr></thead>
    <tbody>${users.map(userRow)}</tbody></table></div>
</section></div>`

const STATES: Readonly<Record<string, string>> = USER_STATES

function userRow(user: CompanyUser): Html {
  const { id, username, name, email, role_name, permissions_count: count, status, last_login_at } = user
  const [initial = 'U'] = username || name || ''
  const [mailbox, host] = (email ?? '').split('@')
  const hasAllRights = Boolean(user.is_company_admin || user.is_super_admin)
  return html`<tr>
    <td><span class="user-name"><span class="avatar">${initial.toUpperCase()}</span><bdi>${signInName(user)}</bdi></span></td>
    <td class="strong"><bdi>${name}</bdi></td>
    <td><bdi>${mailbox}${host && html`<wbr>@${host}`}</bdi></td>
    <td>${badge(role_name || 'موظف', 'info')}</td>
    <td>${badge(`${count} صلاحية`, count > 0 ? 'success' : undefined)}${hasAllRights && html`<small class="cell-note">(كامل الصلاحيات)</small>`}</td>
    <td>${badge(STATES[status] ?? status, status === 'ACTIVE' ? 'success' : undefined)}</td>
    <td>${last_login_at ? formatDateTime(last_login_at) : 'لم يسجل دخول'}</td>
    <td class="table-actions"><button type="button" class="btn btn-sm" ${act('click', openEditUserModal, id)}>${icon('settings')}تعديل الصلاحيات</button></td>
  </tr>`
}

async function openInviteUserModal(): Promise<void> {
  if (await openInviteDialog(roles)) await renderUsersManagementView(shown)
}

async function openEditUserModal(id: string): Promise<void> {
  // The list on screen may lack a colleague's latest change.
  const users = await callApi<CompanyUser[]>('GET', 'tenant/users')
  if (!users.ok) return showToast(users.message, 'error')
  const user = users.data.find((one) => one.id === id)
  if (user && (await openEditDialog(user, roles))) await renderUsersManagementView(shown)
}

export const members = addMembers({ renderUsersManagementView, openInviteUserModal, openEditUserModal })
