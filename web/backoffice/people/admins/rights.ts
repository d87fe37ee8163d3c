/*
 * Loads an administrator together with the catalogue, shows his scope, companies and permissions
 * as a form and sends the new selection. `grantFields` draws the present state and `readGrant`
 * turns the form back into a grant, which is sent whole and not as a list of changes. Both loads
 * must succeed before the form opens.
 */
import type { AdministratorDetails } from '../../../../src/backoffice/people/administrators.ts'
import type { CatalogueCategory } from '../../../../src/backoffice/people/catalogue.ts'
import { openForm } from '../../../kit/index.ts'
import { loadForForm, refreshScreen, saApi } from '../../frame/index.ts'
import { type GrantWords, grantFields, readGrant } from './grant.ts'
import { loadAdministrator, loadCatalogue, pathOf } from './requests.ts'

const WORDS: GrantWords = {
  scope: 'نطاق الوصول للشركات والمنشآت',
  all: 'يحق للمسؤول رؤية وإدارة كافة الشركات',
  selected: 'يتم تقييد الوصول بالشركات المحددة فقط',
  noCompanies: 'لا توجد شركات مسجلة في المنصة.',
  permissions: 'الصلاحيات والعمليات التشغيلية',
  tickAll: 'تحديد كافة الصلاحيات',
}

/** Saving replaces all permissions and companies that the administrator had. */
export async function openEditAdminPermissionsModal(id: string): Promise<void> {
  // The answers keep the order of the arguments, on which the destructuring below relies.
  const loaded = await loadForForm<[AdministratorDetails, readonly CatalogueCategory[]]>(
    loadAdministrator(id),
    loadCatalogue(),
  )
  if (!loaded) return
  // The companies come with the administrator and not from the state of the screen, so the dialog
  // does not depend on what the table has loaded.
  const [{ admin, all_companies }, catalog] = loaded
  let form: HTMLFormElement
  const saved = await openForm({
    title: `تعديل صلاحيات ونطاق المسؤول: ${admin.name || admin.username}`,
    icon: 'key',
    size: 'modal-xl',
    body: grantFields({
      prefix: 'edit_',
      words: WORDS,
      isUnconfined: admin.company_access_scope === 'ALL',
      companies: all_companies,
      assigned: admin.assigned_company_ids,
      catalog,
      granted: admin.permissions,
    }),
    submit: { label: 'حفظ الصلاحيات والنطاق', busy: 'جاري الحفظ...' },
    // Runs before anything can be submitted, so `form` is set when `onSubmit` needs it.
    onOpen: (opened) => {
      form = opened
    },
    onSubmit: () => {
      const grant = readGrant(form)
      // Only a failure has `ok`. It goes back to the form and nothing is saved.
      if ('ok' in grant) return grant
      return saApi('PUT', `${pathOf(id)}/permissions`, grant, { fallback: 'فشل تحديث صلاحيات المسؤول.' })
    },
    done: 'تم تحديث صلاحيات ونطاق المسؤول بنجاح.',
  })
  if (saved) await refreshScreen()
}
