/** The Arabic texts for codes in reports. */
import { isolateLeftToRight } from '../../../../core/text.ts'
import { type Words, wordBadge, wordFor } from '../../../frame/index.ts'
import type { Html } from '../../../kit/index.ts'

/** Isolated, because the percent sign would otherwise move to the other side within Arabic text. */
export const GROSS_MARGIN = isolateLeftToRight('Gross\u00a0Margin\u00a0%')
export const MARKUP = isolateLeftToRight('Markup\u00a0%')
/** Isolates such terms in a text from the server. */
export const isolatePercentTerms = (text: string): string =>
  text.replace(/[A-Z][A-Za-z ]* %/g, isolateLeftToRight)

const ORDER_STATES: Words = {
  DRAFT: { text: 'مسودة', tone: 'warning' },
  RELEASED: { text: 'معتمد / جاهز للتشغيل', tone: 'info' },
  IN_PROGRESS: { text: 'قيد التنفيذ', tone: 'success' },
  PARTIALLY_COMPLETED: { text: 'مكتمل جزئياً', tone: 'warning' },
  COMPLETED: { text: 'مكتمل بالكامل ✓', tone: 'success' },
  CANCELLED: { text: 'ملغي', tone: 'danger' },
}

export const getStatusBadge = (status: unknown): Html => wordBadge(ORDER_STATES, status || '-')

/** Consumption or costs compared with their plan. */
export const EFFICIENCY: Words = {
  FAVORABLE: { text: 'وفر', tone: 'success' },
  UNFAVORABLE: { text: 'زيادة', tone: 'danger' },
  PENDING: { text: 'معلقة', tone: 'quiet' },
  CANCELLED: { text: 'ملغي', tone: 'quiet' },
}

export const STOCK_STATES: Words = {
  AVAILABLE: { text: 'متوفر', tone: 'success' },
  PARTIAL: { text: 'متوفر جزئياً', tone: 'warning' },
  CRITICAL_SHORTAGE: { text: 'عجز حرج', tone: 'danger' },
}

export const SCRAP_STATES: Words = {
  OVER_ALLOWANCE: { tone: 'danger' },
  SAVINGS: { tone: 'success' },
  MATCHED: { tone: 'success' },
  PENDING: { tone: 'quiet' },
  CANCELLED: { tone: 'quiet' },
}

export const DIRECTIONS: Words = {
  IN: { text: 'وارد (IN)', tone: 'success' },
  other: { text: 'صادر (OUT)', tone: 'warning' },
}

const inWorkbook =
  (words: Words) =>
  (code: unknown): string =>
    wordFor(words, code, 'workbook')

export const orderState = inWorkbook(ORDER_STATES)
export const stockState = inWorkbook(STOCK_STATES)
export const direction = inWorkbook(DIRECTIONS)
