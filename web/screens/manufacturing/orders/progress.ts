/** Progress, status and next steps of a production order. */
import { numberOrZero } from '../../../../core/numbers.ts'
import type { Tone } from '../../../frame/index.ts'

export interface Progress {
  target: number
  produced: number
  remaining: number
  /** At most 100. */
  percentage: number
}

/** Orders of earlier versions store their target as `quantity`. */
export interface Planned {
  target_quantity?: unknown
  quantity?: unknown
  produced_quantity?: unknown
}

export function progressOf(order: Planned): Progress {
  const target = numberOrZero(order.target_quantity === undefined ? order.quantity : order.target_quantity)
  const produced = numberOrZero(order.produced_quantity)
  const percentage = target > 0 ? Math.min(100, Math.round((produced / target) * 100)) : 0
  return { target, produced, remaining: Math.max(0, target - produced), percentage }
}

export interface Stage extends Progress {
  status: string
  hasMaterials: boolean
}

export function stageBadge({ status, hasMaterials, percentage }: Stage): [text: string, tone?: Tone] {
  switch (status) {
    case 'DRAFT':
      return ['مسودة (Draft)', 'quiet']
    case 'RELEASED':
      return ['مطلق — بانتظار صرف الخامات', 'info']
    case 'IN_PROGRESS':
      return [hasMaterials ? 'قيد التشغيل (صُرفت الخامات)' : 'قيد التشغيل — بانتظار صرف الخامات', 'warning']
    case 'PARTIALLY_COMPLETED':
      return [`مكتمل جزئياً (${percentage}%)`, 'info']
    case 'COMPLETED':
      return ['مكتمل (Completed) ✓', 'success']
    case 'CANCELLED':
      return ['ملغي (Cancelled)', 'danger']
    default:
      return [status]
  }
}

export type Step = 'release' | 'issue' | 'receive' | 'cancel'

/**
 * The steps that are possible next, the most likely first. An order that has produced goods cannot be
 * cancelled.
 */
export function stepsOf({
  status,
  hasMaterials,
  produced,
}: Omit<Stage, 'percentage' | 'remaining' | 'target'>): Step[] {
  if (status === 'DRAFT') return ['release', 'cancel']
  if (status === 'RELEASED') return ['issue', 'cancel']
  if (status !== 'IN_PROGRESS' && status !== 'PARTIALLY_COMPLETED') return []
  return [
    ...(hasMaterials ? (['receive', 'issue'] as const) : (['issue'] as const)),
    ...(produced > 0 ? [] : (['cancel'] as const)),
  ]
}
