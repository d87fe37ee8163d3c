/** The dialog with an administrator's data, companies and permissions. */
import { isPrimary } from '../../../../core/administrators.ts'
import type { AdministratorDetails } from '../../../../src/backoffice/people/administrators.ts'
import type { CatalogueCategory } from '../../../../src/backoffice/people/catalogue.ts'
import { badge } from '../../../frame/lists/wording.ts'
import {
  act,
  cancelButton,
  closeModal,
  fact,
  type Html,
  html,
  icon,
  modalHeader,
  openModal,
} from '../../../kit/index.ts'
import { formatDate, loadForForm, person, scopeLabel, statusBadge } from '../../frame/index.ts'
import { permissionPanel } from './permissionPanel.ts'
import { loadAdministrator, loadCatalogue } from './requests.ts'
import { openEditAdminPermissionsModal } from './rights.ts'

/**
 * Shows nothing of the dialog until both answers are there. If loading fails, no dialog opens.
 */
export async function openAdminDetailsModal(id: string): Promise<void> {
  // Both requests start while the arguments are evaluated, so they run side by side. The types in
  // the tuple must keep the order of the arguments, since `content` receives the answers by
  // position.
  const loaded = await loadForForm<[AdministratorDetails, readonly CatalogueCategory[]]>(
    loadAdministrator(id),
    loadCatalogue(),
  )
  // Not awaited, so the returned promise settles once the dialog has been opened and does not wait
  // for it to be closed.
  if (loaded) void openModal(content(...loaded), 'modal-lg')
}

/**
 * Builds the dialog from the loaded data. The primary administrator gets neither a list of
 * companies nor the button for editing permissions.
 */
function content({ admin }: AdministratorDetails, catalog: readonly CatalogueCategory[]): Html {
  const isPrimaryAdmin = isPrimary(admin)
  // The primary administrator counts as unconfined even if SELECTED is stored for him, so the list
  // of companies is left out. A delegated one with SELECTED gets the list, and one with ALL does
  // not.
  const isConfined = !isPrimaryAdmin && admin.company_access_scope === 'SELECTED'
  return html`${modalHeader({ title: admin.name || admin.username || '', icon: 'user' })}
    <div class="modal-body">
      <p class="grant-summary">${person(admin, isPrimaryAdmin ? 'primary' : 'admin')}<bdi>${admin.email}</bdi></p>
      <dl class="facts">
        ${fact('الرتبة والدور', isPrimaryAdmin ? badge('المسؤول الرئيسي للنظام', 'warning') : badge('مسؤول مفوض', 'info'))}
        ${fact('حالة الحساب', statusBadge(admin.status, { active: 'نشط ومفعل', other: 'معلق' }))}
        ${fact('نطاق الوصول للشركات', scopeLabel(admin, { all: 'كافة الشركات والمنشآت', some: 'شركات محددة' }))}
        ${fact('تاريخ الإنشاء', formatDate(admin.created_at))}
      </dl>
      ${isConfined && companies(admin.assigned_companies)}
      <h3>تفاصيل الصلاحيات التشغيلية الممنوحة:</h3>
      ${permissionPanel({ prefix: '', catalog, granted: admin.permissions, readOnly: true })}
    </div>
    <footer class="modal-footer">${cancelButton('إغلاق')}${
      !isPrimaryAdmin &&
      html`<button type="button" class="btn btn-primary" ${act('click', editPermissions, admin.id)}>${icon('key')}تعديل الصلاحيات</button>`
    }</footer>`
}

/**
 * Shows a sentence in place of the chips if the scope is SELECTED but no company is assigned.
 */
const companies = (assigned: AdministratorDetails['admin']['assigned_companies']): Html => html`<section>
  <h3>الشركات المصرح للمسؤول بالوصول إليها:</h3>
  <p class="chips">${
    assigned.length > 0 ? assigned.map(({ name }) => badge(name)) : 'لم يتم تعيين شركات لهذا المسؤول بعد.'
  }</p></section>`

/**
 * Passes on the id alone, so the next dialog loads the administrator again and starts from what
 * the server holds at that moment.
 */
function editPermissions(id: string): Promise<void> {
  // Comes first, so that this dialog is gone before the form for the permissions opens.
  closeModal(true)
  return openEditAdminPermissionsModal(id)
}
