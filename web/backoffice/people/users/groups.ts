/** The list of users, with one group for each company and one for the platform itself. */
import type { PlatformUserRow } from '../../../../src/backoffice/people/directory.ts'
import { badge } from '../../../frame/lists/wording.ts'
import {
  type ActEvent,
  act,
  type Html,
  html,
  type IconName,
  type Insert,
  icon,
  render,
  statusCard,
} from '../../../kit/index.ts'
import { statusBadge } from '../../frame/index.ts'
import { administratorTable, userTable } from './rows.ts'
import {
  _saUsersState,
  type Company,
  getFilteredUsers,
  getVisibleCompanies,
  isActive,
  isFiltered,
  isPlatformAccount,
  PLATFORM_GROUP,
  UNASSIGNED,
} from './state.ts'

/** `reset` is the attribute that makes a button clear the filters. */
export function renderGroupedUsersHTML(reset: Html): Html {
  const { companies, companyFilter } = _saUsersState
  const shown = getFilteredUsers()
  if (shown.length === 0 && companies.length === 0) return emptyCard(reset)
  const { platform = [], company = [] } = Object.groupBy(shown, (user) =>
    isPlatformAccount(user) ? 'platform' : 'company',
  )
  return html`
    ${companyFilter !== UNASSIGNED && companySection(company)}
    ${(!companyFilter || companyFilter === UNASSIGNED) && platformSection(platform)}`
}

const emptyCard = (reset: Html): Html =>
  html`<div class="card">${
    isFiltered()
      ? statusCard({
          state: 'empty',
          title: 'لا توجد حسابات مطابقة لمعايير البحث',
          text: 'لم يتم العثور على مستخدمين يطابقون خيارات البحث أو التصفية المحددة. جرب إزالة عوامل التصفية أو البحث باسم آخر.',
          actions: html`<button type="button" class="btn" ${reset}>${icon('unfilter')}إعادة ضبط خيارات البحث</button>`,
        })
      : statusCard({
          state: 'empty',
          title: 'لا يوجد مستخدمون مسجلون حتى الآن.',
          text: 'النظام في وضعية التشغيل النقي. ستظهر حسابات المستخدمين هنا فور إضافتها.',
        })
  }</div>`

function companySection(users: readonly PlatformUserRow[]): Html {
  const companies = getVisibleCompanies(users)
  const usersOf = Map.groupBy(users, ({ company_id }) => company_id)
  const focused = document.activeElement?.closest<HTMLElement>('.people-group')?.dataset.key
  let drawn = 0
  const groups = companies.map((company) => {
    const own = usersOf.get(company.id) ?? []
    const isDrawn = drawn < MAX_DRAWN_USERS || company.id === focused
    drawn += own.length
    return companyGroup(company, own, isDrawn)
  })
  return html`
    ${sectionHead(
      'company',
      'الشركات المسجلة ومستخدمو التطبيق',
      'استعراض الحسابات المحاسبية والإدارية التابعة لكل منشأة مسجلة مركزياً',
      `${companies.length} منشآت مسجلة`,
    )}
    ${groups}
    ${
      companies.length === 0 &&
      html`<div class="card">${statusCard({
        state: 'empty',
        title: 'لا توجد شركات أو منشآت مسجلة مطابقة لمعايير البحث',
        text: 'فور قيام العملاء بتسجيل منشآتهم عبر تطبيق سطح المكتب ستظهر هنا تلقائياً.',
      })}</div>`
    }`
}

const platformSection = (administrators: readonly PlatformUserRow[]): Html => html`
  ${sectionHead(
    'shield',
    'حسابات إدارة المنصة المركزية (Platform Administrators)',
    'المسؤول العام الرئيسي والمسؤولون المفوضون لإدارة المنظومة المركزية',
    `${administrators.length} مسؤولي منصة`,
  )}
  ${group({
    key: PLATFORM_GROUP,
    icon: 'shield',
    title: html`فريق إدارة المنظومة السحابية المركزية`,
    note: 'حسابات المشرفين الإداريين غير المرتبطة بشركة عميل محددة',
    counts: html`${badge(`${administrators.length} مسؤول`)}${badge(`${administrators.filter(isActive).length} نشط`, 'success')}`,
    rows: administrators.length,
    body: administratorTable(administrators),
  })}`

const sectionHead = (iconName: IconName, title: string, note: string, count: string): Html =>
  html`<header class="people-section">${icon(iconName)}<div><h2>${title}</h2><p class="cell-note">${note}</p></div>${badge(count, 'info')}</header>`

function companyGroup(company: Company, users: readonly PlatformUserRow[], isDrawn: boolean): Html {
  const { id, name, slug, status, email, phone, currency } = company
  const active = users.filter(isActive).length
  const disabled = users.length - active
  return group({
    key: id,
    icon: 'company',
    title: html`${name} ${slug && code(slug)} ${code(`ID: ${id}`)} ${statusBadge(status, { other: status || undefined })}`,
    note: html`${[email, phone, currency && `العملة: ${currency}`].filter(Boolean).map((text, i) => html`${i > 0 && ' • '}<bdi>${text}</bdi>`)}`,
    counts: html`${badge(`${users.length} مستخدم`)}
      ${active > 0 && badge(`${active} نشط`, 'success')}${disabled > 0 && badge(`${disabled} معطل`, 'danger')}`,
    rows: users.length,
    body: peopleOf(id, users, isDrawn),
  })
}

function peopleOf(company: string, users: readonly PlatformUserRow[], isDrawn: boolean): Html {
  if (users.length > 0) return isDrawn ? userTable(users) : reservedSpace(company, users.length)
  return html`<p class="people-none">لا يوجد مستخدمون مسجلون لهذه المنشأة حتى الآن.
    <small class="cell-note">سيظهر مستخدمو التطبيق وحسابات الفروع المحاسبية هنا فور إنشائها.</small></p>`
}

const code = (text: string): Html => html`<bdi class="badge badge-quiet">${text}</bdi>`

interface Group {
  key: string
  icon: IconName
  title: Html
  note: Insert
  counts: Html
  rows: number
  body: Html
}

const group = ({ key, icon: iconName, title, note, counts, rows, body }: Group): Html =>
  html`<details class="card people-group" data-key="${key}" style="--rows: ${rows}" ${!_saUsersState.collapsedGroups.has(key) && html`open`}
    ${act('toggle', toggleCompanyAccordion, key)}>
    <summary class="card-header">${icon(iconName)}<div class="card-title"><h3>${title}</h3><p class="cell-note">${note}</p></div>
      ${counts}${icon('down')}</summary>${body}</details>`

function toggleCompanyAccordion(key: string, { currentTarget }: ActEvent<'toggle'>): void {
  const { collapsedGroups } = _saUsersState
  if ((currentTarget as HTMLDetailsElement).open) collapsedGroups.delete(key)
  else collapsedGroups.add(key)
}

/**
 * The number of users that are drawn at once, which is more than any window shows. Drawing all of them would
 * slow down a search at each letter.
 */
const MAX_DRAWN_USERS = 40
const PRELOAD_MARGIN = '1000px'
const HEAD_PX = 37
const ROW_PX = 56

/** Reserves the space of users who are drawn only when they are about to be scrolled into view. */
const reservedSpace = (company: string, rows: number): Html =>
  html`<div data-later="${company}" style="block-size: ${HEAD_PX + rows * ROW_PX}px"></div>`

/**
 * Draws the list again and keeps the visible group in its place. The groups above it may change their height,
 * which is an estimate until their users are drawn.
 */
export function keepScrollPosition(draw: () => void): void {
  const seen = [...document.querySelectorAll<HTMLElement>('.people-group')].find(
    (one) => one.getBoundingClientRect().bottom > innerHeight / 3,
  )
  const top = seen?.getBoundingClientRect().top ?? 0
  draw()
  const same =
    seen && document.querySelector(`.people-group[data-key="${CSS.escape(seen.dataset.key ?? '')}"]`)
  if (same) same.closest('#sa-container')?.scrollBy(0, same.getBoundingClientRect().top - top)
}

/** Draws the remaining users of a list, each group as soon as it is about to be scrolled into view. */
export function drawWhenVisible(list: Element): void {
  const observer = new IntersectionObserver(
    (changes) => {
      for (const { target, isIntersecting } of changes) {
        if (!isIntersecting) continue
        observer.unobserve(target)
        const { later } = (target as HTMLElement).dataset
        const users = getFilteredUsers().filter(
          (user) => user.company_id === later && !isPlatformAccount(user),
        )
        target.removeAttribute('style')
        render(target, userTable(users))
      }
    },
    { rootMargin: PRELOAD_MARGIN, scrollMargin: PRELOAD_MARGIN },
  )
  for (const place of list.querySelectorAll('[data-later]')) observer.observe(place)
}
