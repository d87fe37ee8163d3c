/** The filters of the inbox, and the names of the statuses. */
import { INQUIRY_CATEGORIES, type InquiryStatus } from '../../../core/inquiries.ts'
import { badge, type Tone } from '../../frame/lists/wording.ts'
import { type Html, html } from '../../kit/index.ts'

/** Kept while the administrator visits other screens. */
export const inquiriesState = { page: 1, limit: 15, status: 'ALL', category: 'ALL', search: '' }

/** Also goes back to the first page, because the result is another one. */
export function setFilters(filters: Partial<typeof inquiriesState>): void {
  Object.assign(inquiriesState, filters, { page: 1 })
}

export function isFiltered(): boolean {
  const { status, category, search } = inquiriesState
  return status !== 'ALL' || category !== 'ALL' || search !== ''
}

interface Status {
  label: string
  tone?: Tone
  /** The text in the selection field, which also says what is to be done. */
  choice: string
}

/** The names as the inbox shows them. The audit log has its own. */
export const INQUIRY_STATUSES: Readonly<Record<InquiryStatus, Status>> = {
  NEW: { label: 'جديد', tone: 'danger', choice: 'جديد — بحاجة لمراجعة ورد' },
  IN_PROGRESS: { label: 'قيد المتابعة', tone: 'warning', choice: 'قيد المتابعة — يجري التواصل والتنسيق' },
  REPLIED: { label: 'تم الرد', tone: 'info', choice: 'تم الرد — تم التواصل ومعالجة الطلب' },
  CLOSED: { label: 'مغلق', choice: 'مغلق — تمت الأرشفة' },
}

export function inquiryBadge(status: string): Html {
  const { label, tone } = INQUIRY_STATUSES[status as InquiryStatus] ?? INQUIRY_STATUSES.NEW
  return badge(label, tone)
}

export function categoryBadge(category: string): Html {
  const code = Object.hasOwn(INQUIRY_CATEGORIES, category)
    ? (category as keyof typeof INQUIRY_CATEGORIES)
    : 'GENERAL'
  return html`<span class="badge inquiry-category" data-category="${code}">${INQUIRY_CATEGORIES[code].label}</span>`
}
