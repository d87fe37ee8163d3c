/** The administrators of the platform. Only the primary one may see and manage them. */
import { isPrimary } from '../../../../core/administrators.ts'
import type { AdministratorSummary } from '../../../../src/backoffice/people/administrators.ts'
import type { CatalogueCategory } from '../../../../src/backoffice/people/catalogue.ts'
import { badge } from '../../../frame/lists/wording.ts'
import {
  type ActEvent,
  act,
  failureCard,
  type Html,
  html,
  type IconName,
  icon,
  latest,
  render,
  selectOptions,
  statusCard,
} from '../../../kit/index.ts'
import {
  currentView,
  figureCards,
  formatDate,
  loadAll,
  person,
  refreshScreen,
  saApi,
  scopeLabel,
  statusBadge,
} from '../../frame/index.ts'
import { failureAmong } from '../answers.ts'
import type { AssignableCompany } from './companyChecklist.ts'
import { openCreateAdminModal } from './creation.ts'
import { openAdminDetailsModal } from './details.ts'
import { openChangeAdminPasswordModal } from './password.ts'
import { openEditAdminProfileModal } from './profile.ts'
import { openEditAdminPermissionsModal } from './rights.ts'
import { _saAdminsState, shownAdmins } from './state.ts'
import { deleteAdminAccount, toggleAdminStatus } from './status.ts'

/**
 * Loads administrators, catalogue and companies, stores them in `_saAdminsState` and draws the
 * screen from there. A later filter draws just the table again, from the same state and without a
 * request.
 */
export async function renderAdmins(view: HTMLElement): Promise<void> {
  // Taken before the first `await`, so that the check after it can tell whether another rendering
  // of this view has begun in the meantime.
  const isLatest = latest(view)
  // The three requests run side by side. The last two serve the dialog for a new administrator,
  // which reads them from the state.
  const [admins, catalog, companies] = await Promise.all([
    saApi<{ admins: AdministratorSummary[] }>('GET', 'admins'),
    saApi<{ categories: CatalogueCategory[] }>('GET', 'permission-catalog'),
    loadAll<AssignableCompany>('companies'),
  ])
  // An outdated run stops here, before it can overwrite the state or the view with older data.
  if (!isLatest()) return
  // Must come before the general check for failures. Otherwise a refused administrator would get
  // the card with a button for trying again, which cannot help him.
  if (!admins.ok && admins.status === 403) return render(view, onlyForPrimary())
  const failure = failureAmong([admins, catalog, companies])
  if (failure)
    return render(view, failureCard(failure, act('click', refreshScreen), 'خطأ في تحميل سجل المسؤولين'))

  // Failures have returned above, but the type checker cannot conclude that from `failure`. The
  // tests of `ok` give it the proof, and the empty lists complete the expressions.
  _saAdminsState.admins = admins.ok ? admins.data.admins : []
  _saAdminsState.catalog = catalog.ok ? catalog.data.categories : []
  _saAdminsState.companies = companies.ok ? companies.data : []
  // Comes after the assignments, because the three parts take no arguments and read the state.
  render(view, html`<div class="screen">${figures()}${toolbar()}${tableCard()}</div>`)
}

const onlyForPrimary = (): Html =>
  statusCard({
    state: 'refused',
    title: 'عذراً، صلاحية الوصول محظورة',
    text: 'إدارة مسؤولي المنصة وصلاحيات الأدمن مقتصرة حصرياً على المسؤول الرئيسي للنظام (Primary Super Admin) لمنع تصعيد الصلاحيات وحماية أمن النظام المركزي.',
    actions: html`<a class="btn" href="#/overview">العودة إلى لوحة الإدارة</a>`,
  })

/**
 * Counts over all loaded administrators, whatever the filters are. With one primary, three active
 * delegated and one suspended delegated administrator the cards show 5, 1, 3 and 1.
 */
function figures(): Html {
  const { admins } = _saAdminsState
  // Counts the administrators that meet the given condition.
  const count = (counts: (admin: AdministratorSummary) => boolean) => admins.filter(counts).length
  return figureCards([
    {
      label: 'إجمالي مسؤولي المنصة',
      icon: 'shield',
      value: admins.length,
      note: 'كافة الحسابات الإدارية المسجلة',
    },
    {
      label: 'المسؤول الرئيسي للنظام',
      icon: 'key',
      value: count(isPrimary),
      note: 'حساب مؤسس النظام (صلاحيات كاملة)',
    },
    {
      label: 'مسؤولون مفوضون نشطون',
      icon: 'check',
      value: count((admin) => !isPrimary(admin) && admin.status === 'ACTIVE'),
      note: 'حسابات مفوضة بصلاحيات مخصصة',
    },
    {
      label: 'حسابات موقوفة مؤقتاً',
      icon: 'pause',
      value: count(({ status }) => status === 'SUSPENDED'),
      note: 'حسابات إدارية تم إيقاف جلساتها',
    },
  ])
}

/**
 * Fills the fields from the state, so that the chosen filters are still visible after the screen
 * has been loaded again.
 */
function toolbar(): Html {
  const { search, status, scope } = _saAdminsState
  return html`<div class="card"><div class="toolbar">
    <input type="search" class="input" id="sa-admin-search-input" aria-label="بحث" value="${search}"
      placeholder="بحث بالاسم، اسم المستخدم، البريد..." ${act('input', filterAdminsTable, 'search')}>
    <select class="input" id="sa-admin-status-filter" aria-label="الحالة" ${act('change', filterAdminsTable, 'status')}>${selectOptions(
      [
        { id: 'ACTIVE', name: 'نشط فقط' },
        { id: 'SUSPENDED', name: 'معلق فقط' },
      ],
      { stored: status, none: 'كافة الحالات' },
    )}</select>
    <select class="input" id="sa-admin-scope-filter" aria-label="نطاق الشركات" ${act('change', filterAdminsTable, 'scope')}>${selectOptions(
      [
        { id: 'ALL', name: 'كافة المنشآت' },
        { id: 'SELECTED', name: 'شركات محددة' },
      ],
      { stored: scope, none: 'كافة النطاقات' },
    )}</select>
    <button type="button" class="btn btn-quiet" title="تحديث البيانات" ${act('click', refreshScreen)}>${icon('refresh')}تحديث</button>
    <button type="button" class="btn btn-primary toolbar-gap" ${act('click', openCreateAdminModal)}>${icon('plus')}إضافة مسؤول مفوض جديد</button>
  </div></div>`
}

/**
 * Stores the new value and draws the table card again. `filter` is the key in the state, and the
 * toolbar passes the fitting one with each field. The toolbar itself is not drawn again, so the
 * search field keeps its focus and cursor while someone types.
 */
function filterAdminsTable(
  filter: 'search' | 'status' | 'scope',
  { target }: ActEvent<'input' | 'change'>,
): void {
  // The cast covers the selection fields too, since just `value` is read and they have it as well.
  _saAdminsState[filter] = (target as HTMLInputElement).value
  const card = currentView()?.querySelector('#sa-admins')
  // If the card is no longer on the page, the filter is stored all the same and applies at the
  // next drawing.
  if (card) render(card, tableContent())
}

/**
 * The outer element stays in place when a filter changes. `filterAdminsTable` finds it by its id
 * and replaces what is inside.
 */
const tableCard = (): Html => html`<section class="card" id="sa-admins">${tableContent()}</section>`

/**
 * In the order of the cells in `row`. The column for the actions is added separately in
 * `tableContent`, because it has a class of its own.
 */
const HEADINGS = [
  'المسؤول',
  'البريد والهاتف',
  'الرتبة',
  'نطاق الشركات',
  'الصلاحيات الممنوحة',
  'تاريخ الإنشاء',
  'الحالة',
]

/**
 * The badge in the header counts the rows shown, unlike the figures above the table. If no
 * administrator is left, a card takes the place of the table.
 */
function tableContent(): Html {
  const admins = shownAdmins()
  return html`<header class="card-header">
      <h2>سجل مسؤولي لوحة الإدارة والصلاحيات</h2>${badge(`${admins.length} مسؤول`, 'info')}
      <p class="toolbar-gap text-soft signed">${icon('lock')}تشفير مركزي عبر scrypt مع عزل فوري للجلسات عند الإيقاف</p>
    </header>
    ${
      admins.length > 0
        ? html`<div class="table-wrap"><table class="table people-table admins-table"><thead><tr>${HEADINGS.map((heading) => html`<th scope="col">${heading}</th>`)}
            <th scope="col" class="table-actions">الإجراءات</th></tr></thead><tbody>${admins.map(row)}</tbody></table></div>`
        : statusCard({
            state: 'empty',
            title: 'لا يوجد مسؤولون مطابقون لمعايير البحث',
            text: 'يمكنك تعديل البحث أو إضافة مسؤول مفوض جديد.',
          })
    }`
}

/**
 * Draws one administrator. The primary one gets the password button and a note that the account is
 * protected, while the others get the full set of `actions`.
 */
function row(admin: AdministratorSummary): Html {
  const isPrimaryAdmin = isPrimary(admin)
  // Both numbers come with the summary, so the row needs neither the catalogue nor the list of
  // permissions. With 12 granted of 20 available the cell shows 12 / 20. For the primary
  // administrator a fixed text replaces them.
  const { permissions_count: granted, total_available_permissions: available } = admin
  return html`<tr>
    <td>${person(admin, isPrimaryAdmin ? 'primary' : 'admin')}</td>
    <td><bdi class="people-mail">${admin.email}</bdi><small class="cell-note"><bdi dir="ltr">${admin.phone || '—'}</bdi></small></td>
    <td>${isPrimaryAdmin ? badge('المسؤول الرئيسي', 'warning') : badge('مسؤول مفوض', 'info')}</td>
    <td class="nowrap">${scopeLabel(admin)}</td>
    <td>${isPrimaryAdmin ? badge('كامل الصلاحيات', 'warning') : badge(`${granted} / ${available} صلاحية`, 'info')}</td>
    <td class="people-date">${formatDate(admin.created_at)}</td>
    <td>${statusBadge(admin.status, { other: 'معلق' })}</td>
    <td class="table-actions"><div class="admin-actions">${
      isPrimaryAdmin
        ? html`${passwordButton(admin)}<span class="signed text-soft">${icon('lock')}حساب محمي</span>`
        : actions(admin)
    }</div></td>
  </tr>`
}

/**
 * Kept apart from `actions`, because the primary administrator has this button too. The user name
 * stands in for a missing name in the title of the dialog.
 */
const passwordButton = (admin: AdministratorSummary): Html =>
  html`<button type="button" class="btn btn-sm"
    title="${isPrimary(admin) ? 'تغيير كلمة المرور الخاصة بالمسؤول الرئيسي' : 'تغيير كلمة المرور للمسؤول'}"
    ${act('click', openChangeAdminPasswordModal, admin.id, admin.name || admin.username)}>${icon('lock')}كلمة المرور</button>`

/**
 * The buttons for a delegated administrator. Those that open a dialog for details, permissions or
 * account data pass just the id, because these dialogs load their data themselves.
 */
function actions(admin: AdministratorSummary): Html {
  const { id, name, status } = admin
  // Any status other than ACTIVE offers activation. `as const` keeps the pair a tuple and the icon
  // a literal, as `iconButton` requires an `IconName`. The click passes the present status and not
  // the wanted one, so `toggleAdminStatus` has to derive the new one.
  const [title, iconName] =
    status === 'ACTIVE'
      ? (['إيقاف حساب المسؤول وإنهاء جلساته', 'pause'] as const)
      : (['إعادة تفعيل حساب المسؤول', 'play'] as const)
  return html`
    ${iconButton('عرض التفاصيل الكاملة', 'view', act('click', openAdminDetailsModal, id))}
    <button type="button" class="btn btn-sm" title="تعديل الصلاحيات ونطاق الشركات"
      ${act('click', openEditAdminPermissionsModal, id)}>${icon('key')}الصلاحيات</button>
    ${iconButton('تعديل البيانات الأساسية', 'edit', act('click', openEditAdminProfileModal, id))}
    ${passwordButton(admin)}
    ${iconButton(title, iconName, act('click', toggleAdminStatus, id, status))}
    ${iconButton('حذف حساب المسؤول نهائياً', 'delete', act('click', deleteAdminAccount, id, name))}`
}

/**
 * A button without visible text. The title is therefore repeated as `aria-label`, which gives
 * screen readers a name for it. The icons 'pause' and 'delete' also decide the warning colour, so
 * a new icon for such an action has to be added to the list.
 */
const iconButton = (title: string, iconName: IconName, attribute: Html): Html =>
  html`<button type="button" class="btn btn-sm ${['pause', 'delete'].includes(iconName) && 'text-danger'}" title="${title}"
    aria-label="${title}" ${attribute}>${icon(iconName)}</button>`
