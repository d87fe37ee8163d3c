/** The users of all companies, and the administrators of the platform. */
import type { PlatformUserRow } from '../../../../src/backoffice/people/directory.ts'
import {
  type ActEvent,
  act,
  failureCard,
  type Html,
  html,
  icon,
  latest,
  render,
  selectOptions,
} from '../../../kit/index.ts'
import { currentView, figureCards, loadAll, refreshScreen, SA_I18N } from '../../frame/index.ts'
import { failureAmong } from '../answers.ts'
import { drawWhenVisible, keepScrollPosition, renderGroupedUsersHTML } from './groups.ts'
import {
  _saUsersState,
  type Company,
  dropFilters,
  type Filters,
  getFilteredUsers,
  isActive,
  PLATFORM_GROUP,
  UNASSIGNED,
} from './state.ts'

/**
 * Loads both lists at the same time, stores them in `_saUsersState` and then draws from that
 * state. The later redraws caused by filters work on the stored lists and send no request.
 */
export async function renderUsers(view: HTMLElement): Promise<void> {
  // Taken before the first `await`, so that it marks this call and can later tell whether a newer
  // one has started on the same view.
  const isLatest = latest(view)
  const [users, companies] = await Promise.all([
    loadAll<PlatformUserRow>('users'),
    loadAll<Company>('companies'),
  ])
  // A slow answer to an older call stops here. Without this it would overwrite the state and the
  // screen of the newer call.
  if (!isLatest()) return
  const failure = failureAmong([users, companies])
  // One failed list is enough to show the failure card. The return comes before the assignments,
  // so the lists stored earlier stay untouched.
  if (failure)
    return render(view, failureCard(failure, act('click', refreshScreen), 'خطأ في تحميل مستخدمي المنصة'))
  _saUsersState.users = users.ok ? users.data : []
  // Deleted companies are left out of the filter and the groups, but their users stay in `users`
  // and are still counted in the figures.
  _saUsersState.companies = companies.ok ? companies.data.filter(({ status }) => status !== 'DELETED') : []
  keepScrollPosition(() => renderUsersView(view))
}

function renderUsersView(view: Element): void {
  render(
    view,
    html`<div class="screen">${figures()}${filterBar()}<div class="people-groups">${groups()}</div></div>`,
  )
  // Has to follow `render`, because it works on the elements that have just been drawn.
  drawWhenVisible(view)
}

const groups = (): Html => renderGroupedUsersHTML(act('click', clearUsersFilters))

/**
 * Counts all loaded users, whatever the filters say, which is why a change of filter need not
 * redraw these cards. Companies are counted from the users: ids `c1`, `c1`, `c2` and null give 2,
 * and a company without users is not included. Every status other than `ACTIVE`, such as
 * `INVITED`, falls into the last figure.
 */
function figures(): Html {
  const { users } = _saUsersState
  const active = users.filter(isActive).length
  const companies = new Set(users.map(({ company_id }) => company_id).filter(Boolean))
  return figureCards([
    {
      label: 'إجمالي مستخدمي المنصة',
      icon: 'people',
      value: users.length,
      note: 'كافة الحسابات الإدارية والتشغيلية',
    },
    {
      label: 'الشركات والمنشآت المسجلة',
      icon: 'company',
      value: companies.size,
      note: 'منشآت تضم مستخدمين نشطين',
    },
    {
      label: 'الحسابات النشطة',
      icon: 'check',
      value: html`<span class="text-success">${active}</span>`,
      note: 'تمتلك وصولاً كاملاً للمنظومة',
    },
    {
      label: 'الحسابات المعطلة أو المعلقة',
      icon: 'lock',
      value: html`<span class="text-danger">${users.length - active}</span>`,
      note: 'حسابات مقيدة أو بانتظار التفعيل',
    },
  ])
}

/**
 * The fields take their values from the state, so a full redraw shows the filters that are in
 * force.
 */
function filterBar(): Html {
  const { search, companyFilter, roleFilter, statusFilter, companies, users } = _saUsersState
  // The empty array makes `flatMap` drop users without a role, and the set removes duplicates.
  // Sorting uses the stored names, so the translated labels may appear in a different order.
  const roles = [...new Set(users.flatMap(({ role_name }) => role_name || []))].sort()
  return html`<div class="card"><div class="toolbar people-filters">
    <input type="search" class="input" aria-label="بحث" value="${search}"
      placeholder="ابحث بالاسم، البريد الإلكتروني، اسم المستخدم، أو اسم الشركة..." ${act('input', filterUsers, 'search')}>
    ${choice('companyFilter', 'الشركة', companyFilter, 'جميع الشركات والمنشآت (الكل)', [
      { id: UNASSIGNED, name: 'مستخدمون غير مرتبطين بشركة' },
      ...companies,
    ])}
    ${choice(
      'roleFilter',
      'الدور الوظيفي',
      roleFilter,
      'جميع الأدوار الوظيفية (الكل)',
      roles.map((role) => ({ id: role, name: SA_I18N.tRole(role) })),
    )}
    ${choice('statusFilter', 'الحالة', statusFilter, 'كافة الحالات', [
      { id: 'ACTIVE', name: 'نشط فقط' },
      { id: 'DISABLED', name: 'معطل فقط' },
    ])}
    <div class="toolbar-box toolbar-gap">
      <button type="button" class="btn btn-quiet btn-sm" title="توسيع كافة أقسام الشركات"
        ${act('click', toggleAllCompanyAccordions, false)}>توسيع الكل</button>
      <button type="button" class="btn btn-quiet btn-sm" title="طي كافة أقسام الشركات"
        ${act('click', toggleAllCompanyAccordions, true)}>طي الكل</button>
      <button type="button" class="btn btn-quiet btn-sm" title="تحديث البيانات"
        ${act('click', refreshScreen)}>${icon('refresh')}تحديث</button>
    </div>
  </div></div>`
}

/**
 * The filter's name is bound to the event, so `filterUsers` receives it ahead of the event itself.
 * The `id` of the chosen row becomes the stored value.
 */
const choice = (
  filter: keyof Filters,
  label: string,
  stored: string,
  none: string,
  rows: { id: string; name: string }[],
): Html =>
  html`<select class="input" aria-label="${label}" ${act('change', filterUsers, filter)}>${selectOptions(rows, { stored, none })}</select>`

function filterUsers(filter: keyof Filters, { target }: ActEvent<'input' | 'change'>): void {
  _saUsersState[filter] = (target as HTMLInputElement).value
  refreshUsersGroupsDOM()
}

/** Draws only the groups, so that the field in which the user is typing keeps its focus. */
function refreshUsersGroupsDOM(): void {
  // The view may be gone or may show another screen by now; then there is nothing to redraw.
  const place = currentView()?.querySelector('.people-groups')
  if (!place) return
  render(place, groups())
  drawWhenVisible(place)
}

function clearUsersFilters(): void {
  dropFilters()
  // Draws the whole view, since the search field and the lists must show their emptied values too.
  // Redrawing the groups alone would leave the old entries standing.
  const view = currentView()
  if (view) renderUsersView(view)
}

/** Closes the groups of the accounts that are shown, or opens all groups. */
function toggleAllCompanyAccordions(collapse: boolean): void {
  // Closing adds to the set, so groups that were closed earlier and are now hidden by a filter
  // stay closed. Opening clears the entire set, including those hidden groups.
  const { collapsedGroups } = _saUsersState
  if (collapse)
    for (const { company_id } of getFilteredUsers()) collapsedGroups.add(company_id || PLATFORM_GROUP)
  else collapsedGroups.clear()
  refreshUsersGroupsDOM()
}
