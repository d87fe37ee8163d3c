import type { InquiryStats } from '../../../src/platform/inquiries/inbox.ts'
import { saApi } from '../frame/index.ts'

const MAX_SHOWN = 99

/** Shows the number of new inquiries in the sidebar. If it cannot be loaded, the previous number stays. */
export async function updateInquiriesBadge(): Promise<void> {
  const answer = await saApi<InquiryStats>('GET', 'inquiries/stats')
  if (answer.ok) showNewInquiries(answer.data)
}

export function showNewInquiries({ newInquiries }: InquiryStats): void {
  const badge = document.getElementById('sa-inquiries-badge')
  if (!badge) return
  badge.hidden = newInquiries === 0
  badge.textContent = newInquiries > MAX_SHOWN ? `${MAX_SHOWN}+` : String(newInquiries)
}
