/** The notification menu and the number of unread notifications. */
import { formatDateTime, parseToUtcDate } from '../engines/time.ts'
import {
  act,
  answerView,
  bidi,
  callApi,
  type Html,
  html,
  type IconName,
  icon,
  latest,
  render,
  showToast,
} from '../kit/index.ts'
import { openAddress } from './router.ts'
import { findScreen, leadsToScreen } from './routes.ts'

interface Notice {
  id: string
  type: string | null
  module: string | null
  title: string
  message: string
  link: string | null
  priority: string | null
  created_at: string | null
  read_at: string | null
}

/** Module, type, text colour and background of each category. The first match counts. */
const CATEGORIES = [
  ['inventory', 'INVENTORY', '#B45309', '#FEF3C7'],
  ['sales', 'RECEIVABLE', '#1D4ED8', '#DBEAFE'],
  ['purchasing', 'PAYABLE', '#6D28D9', '#EDE9FE'],
  ['accounting', 'ACCOUNTING', '#047857', '#D1FAE5'],
  ['hr', 'HR', '#0F766E', '#CCFBF1'],
  ['manufacturing', null, '#374151', '#F3F4F6'],
] as const

interface Category {
  label: string
  icon: IconName
  color: string
  bg: string
}

/** The category's label, symbol and colours. Label and symbol are those of the module's menu entry. */
export function getNotifCategoryMeta(type?: string | null, module?: string | null): Category {
  const found = CATEGORIES.find(
    ([name, kind]) => kind === type?.toUpperCase() || name === module?.toLowerCase(),
  )
  const menu = found && findScreen(found[0])?.menu
  if (!menu) return { label: 'إشعار نظام', icon: 'bell', color: '#475569', bg: '#F1F5F9' }
  return { label: menu.title, icon: menu.icon, color: found[2], bg: found[3] }
}

/** The slot of the list's requests, and whether it has been loaded. */
const shown = { isLoaded: false }

/** Reloads the notifications. On failure the previous ones stay. */
export async function fetchNotifications(): Promise<void> {
  const isLatest = latest(shown)
  const answer = await callApi<Notice[]>('GET', 'tenant/notifications')
  if (!isLatest() || (!answer.ok && shown.isLoaded)) return
  shown.isLoaded = answer.ok
  showCount(answer.ok ? answer.data.filter(isUnread).length : 0)
  const list = document.getElementById('notif-list')
  if (!list) return
  const retry = act('click', fetchNotifications)
  render(
    list,
    answerView(answer, { empty: NOTHING, retry }, (all) => html`${inOrder(all).map(card)}`),
  )
}

const NOTHING = {
  title: 'لا توجد إشعارات جديدة حالياً',
  text: 'سجل التنبيهات خالٍ، وسيتم إشعارك فور حدوث أي مستجدات بالنظام.',
}

const isUnread = ({ read_at }: Notice): boolean => !read_at

/** Unread notifications first, then the latest. */
function inOrder(notifications: readonly Notice[]): Notice[] {
  const time = ({ created_at }: Notice) => parseToUtcDate(created_at)?.getTime() ?? 0
  return notifications.toSorted((a, b) => Number(isUnread(b)) - Number(isUnread(a)) || time(b) - time(a))
}

function showCount(unread: number): void {
  const texts = {
    'notif-badge': unread > 99 ? '99+' : `${unread}`,
    'notif-count-badge': `${unread} غير مقروء`,
  }
  for (const [id, text] of Object.entries(texts)) {
    const badge = document.getElementById(id)
    if (badge) Object.assign(badge, { textContent: text, hidden: unread === 0 })
  }
}

function card(notification: Notice): Html {
  const { id, type, module, title, message, link, priority, created_at } = notification
  const category = getNotifCategoryMeta(type, module)
  const isUrgent = priority === 'HIGH' || priority === 'URGENT'
  const address = addressOf(link)
  return html`<article class="notice" data-unread="${String(isUnread(notification))}"
    ${act('click', handleNotifClick, id, address)}>
    <div class="notice-line">
      <span class="badge" style="color: ${category.color}; background: ${category.bg}"
        >${icon(category.icon)}${category.label}</span>
      <time>${formatArabicDateTime(created_at)}</time>
    </div>
    <h3>${isUrgent && html`<span class="badge badge-danger">عاجل</span>`}${title}</h3>
    <p>${bidi(message)}</p>
    <div class="notice-line notice-acts">
      ${address && html`<a href="${address}" ${act('click', handleNotifClick, id, address)}>معاينة السجل${icon('next')}</a>`}
      ${
        isUnread(notification)
          ? html`<button type="button" class="btn btn-sm btn-quiet" title="تحديد كمقروء"
              ${act('click', markNotifRead, id)}>${icon('check')}كمقروء</button>`
          : html`<span>${icon('check')}تمت القراءة</span>`
      }
    </div>
  </article>`
}

/** Marks a notification as read and opens its link. */
export async function handleNotifClick(id: string, address: string | null, event?: Event): Promise<void> {
  event?.preventDefault()
  await markNotifRead(id)
  if (!address) return
  document.getElementById('notif-dropdown')?.hidePopover()
  openAddress(address)
}

/**
 * Stored links may start with the path of the application's page. Returns null if the user cannot open the
 * target.
 */
function addressOf(link: string | null): string | null {
  const address = link && `#${link.replace('/app', '').replace(/^#/, '')}`
  return address && leadsToScreen(address) ? address : null
}

export async function markNotifRead(id: string): Promise<void> {
  await callApi('PUT', `tenant/notifications/${encodeURIComponent(id)}/read`)
  await fetchNotifications()
}

export async function markAllNotifsRead(): Promise<void> {
  const { ok } = await callApi('PUT', 'tenant/notifications/read-all')
  if (ok) showToast('تم تحديد جميع الإشعارات كمقروءة.', 'success')
  else showToast('تعذر تحديث حالة الإشعارات.', 'error')
  await fetchNotifications()
}

/** An unreadable time is shown unchanged. */
export function formatArabicDateTime(text: string | null): string {
  return text ? formatDateTime(text, { includeSeconds: true, separator: ' — ', fallback: text }) : ''
}
