/** The bell: how many notifications are unread, and the list of all that the server has for the user. */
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

/** The module or type of a notification, and the colours in which it is told apart. The first that matches wins. */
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

/** Notifications of a module are named as the menu names it. */
export function getNotifCategoryMeta(type?: string | null, module?: string | null): Category {
  const found = CATEGORIES.find(
    ([name, kind]) => kind === type?.toUpperCase() || name === module?.toLowerCase(),
  )
  const menu = found && findScreen(found[0])?.menu
  if (!menu) return { label: 'إشعار نظام', icon: 'bell', color: '#475569', bg: '#F1F5F9' }
  return { label: menu.title, icon: menu.icon, color: found[2], bg: found[3] }
}

/** What is loaded at this moment, or has been: the slot for which only the latest request counts. */
const shown = { isLoaded: false }

/** Loads the list again. When that fails, what was read last stays. */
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

/** Unread ones first, then the newest. */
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

/** Marks a notification as read and goes where it leads. */
export async function handleNotifClick(id: string, address: string | null, event?: Event): Promise<void> {
  event?.preventDefault()
  await markNotifRead(id)
  if (!address) return
  document.getElementById('notif-dropdown')?.hidePopover()
  openAddress(address)
}

/** Links are written with or without the path of the application's page. Some lead to no screen of this user. */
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

/** A time that cannot be read is shown as it came. */
export function formatArabicDateTime(text: string | null): string {
  return text ? formatDateTime(text, { includeSeconds: true, separator: ' — ', fallback: text }) : ''
}
