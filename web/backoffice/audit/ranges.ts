/* The range of days and the page buttons of the audit log. */

const DAYS_BACK: Readonly<Record<string, number>> = { today: 0, '7days': 7, '30days': 30 }

/** Days begin and end in the time zone of the device, as the table shows them. */
export function daysIn(dateRange: string): { startDate?: string; endDate?: string } {
  const daysBack = DAYS_BACK[dateRange]
  if (daysBack === undefined) return {}
  const start = new Date()
  const end = new Date()
  start.setDate(start.getDate() - daysBack)
  start.setHours(0, 0, 0, 0)
  end.setHours(23, 59, 59, 999)
  return { startDate: start.toISOString(), ...(daysBack === 0 && { endDate: end.toISOString() }) }
}

const MAX_PAGE_BUTTONS = 5

/** The pages around the open one, each of which gets a button. */
export function pagesAround(page: number, totalPages: number): number[] {
  const last = Math.min(totalPages, Math.max(1, page - 2) + MAX_PAGE_BUTTONS - 1)
  const first = Math.max(1, last - MAX_PAGE_BUTTONS + 1)
  return Array.from({ length: last - first + 1 }, (_, i) => first + i)
}
