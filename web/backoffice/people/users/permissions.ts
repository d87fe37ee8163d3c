/** What a user may do in each module, and what he may not. */
import type {
  ModulePermissionGroup,
  UserPermissionBreakdown,
} from '../../../../src/backoffice/people/userPermissions.ts'
import { badge, type Tone } from '../../../frame/lists/wording.ts'
import {
  cancelButton,
  type Html,
  html,
  type IconName,
  icon,
  loadInDialog,
  modalHeader,
  openModal,
} from '../../../kit/index.ts'
import { saApi, statusBadge } from '../../frame/index.ts'

/**
 * Works in two steps: one dialog covers the waiting time and a possible failure, and a second one
 * shows the result. The user's id is encoded because it becomes a single segment of the request
 * path.
 */
export async function openUserPermissionsModal(id: string): Promise<void> {
  const permissions = await loadInDialog(
    {
      heading: {
        title: 'الصلاحيات والتفاصيل',
        icon: 'shield',
        note: 'استعراض الصلاحيات والوحدات الممنوحة والمقيدة وفق نظام التحكم بالأدوار (RBAC)',
      },
      size: 'modal-lg',
      wait: 'جاري جلب تفاصيل الدور والصلاحيات للمستخدم...',
      failed: 'خطأ في جلب الصلاحيات',
    },
    saApi<UserPermissionBreakdown>('GET', `users/${encodeURIComponent(id)}/permissions`, undefined, {
      fallback: 'تعذر تحميل بيانات الصلاحيات.',
    }),
  )
  // Without a result there is nothing to draw, so the second dialog is skipped. `void` discards
  // what `openModal` returns, so this function ends without waiting for it.
  if (permissions) void openModal(breakdown(permissions), 'modal-lg')
}

/**
 * The rest pattern gathers everything besides `user` and `modules` into `counts`, from which
 * `share` takes the two totals. The parts after `&&` appear only for a super administrator and for
 * a role that has a description.
 */
const breakdown = ({ user, modules, ...counts }: UserPermissionBreakdown): Html => html`
  ${modalHeader({
    title: `صلاحيات المستخدم — ${user.name}`,
    icon: 'shield',
    note: `الدور: ${user.role_name} • المنشأة: ${user.company_name}`,
  })}
  <div class="modal-body">
    <section class="grant-summary">
      <div><p><strong>${user.name}</strong> ${statusBadge(user.status)} ${
        user.is_super_admin && badge('مسؤول عام للنظام', 'warning')
      }</p>
        <p><bdi>${user.email}</bdi></p><p class="text-soft">الشركة التابعة: ${user.company_name}</p></div>
      <div><p class="text-soft">نسبة الصلاحيات الممنوحة:</p><strong>${share(counts)}</strong></div>
      ${user.role_description && html`<p><strong>وصف الدور الوظيفي:</strong> ${user.role_description}</p>`}
    </section>
    <h3>تفاصيل صلاحيات الوصول لوحدات النظام (${modules.length} وحدات):</h3>
    ${modules.map(moduleCard)}
  </div>
  <footer class="modal-footer">${cancelButton('إغلاق')}</footer>`

/**
 * Writes the granted part as a count and as a whole percentage: 45 of 60 gives 75%. A total of 0
 * yields 0% and avoids dividing zero by zero, which would print NaN. Rounding can reach 100% too
 * early, since 199 of 200 is 99.5 and becomes 100, so the counts beside it are the exact figure.
 */
function share({
  totalPermissions: total,
  grantedPermissionsCount: granted,
}: Pick<UserPermissionBreakdown, 'totalPermissions' | 'grantedPermissionsCount'>): string {
  return `${granted} من ${total} (${total ? Math.round((granted * 100) / total) : 0}%)`
}

/**
 * Looked up by the module's key. A module without an entry gets the `settings` icon in
 * `moduleCard`, so a new module works before it is added here.
 */
const ICONS: Readonly<Record<string, IconName>> = {
  accounting: 'accounting',
  sales: 'sales',
  purchasing: 'purchasing',
  inventory: 'inventory',
  manufacturing: 'manufacturing',
  hr: 'people',
  projects: 'document',
}

function moduleCard(group: ModulePermissionGroup): Html {
  const { module, nameAr, grantedCount, restrictedCount, granted, restricted } = group
  // The order of the tests matters. With 5 granted and 2 restricted the tone is `info`, and with 0
  // and 4 it is `danger`. With nothing restricted it is `success`, even if nothing is granted
  // either.
  const tone = restrictedCount === 0 ? 'success' : grantedCount > 0 ? 'info' : 'danger'
  return html`<section class="grant-module">
    <header>${icon(ICONS[module] ?? 'settings')}<h4>${nameAr}</h4><bdi class="text-soft">(${module})</bdi>
      ${badge(`${grantedCount} ممنوحة`, tone)}${restrictedCount > 0 && badge(`${restrictedCount} مقيدة`, 'danger')}</header>
    ${grantedCount > 0 && chips('الصلاحيات الممنوحة:', granted, 'success')}
    ${restrictedCount > 0 && chips('العمليات المقيدة:', restricted, 'danger')}
  </section>`
}

/**
 * Draws granted and restricted permissions alike; only the title and tone differ. The visible text
 * is the action with its resource, and the permission's name goes to `badge` as a separate
 * argument.
 */
const chips = (title: string, keys: ModulePermissionGroup['granted'], tone: Tone): Html =>
  html`<p class="text-${tone}">${title}</p><p class="chips">${keys.map(({ action, resource, name }) =>
    badge(`${action} (${resource})`, tone, name),
  )}</p>`
