/** Loads a production order and posts its movements. */
import type { ProductionOrderDetails } from '../../../../src/manufacturing/orders/orders.ts'
import { type Answer, callApi, showToast } from '../../../kit/index.ts'

export const pathOf = (id: string): string => `tenant/production-orders/${encodeURIComponent(id)}`

/**
 * Loads an order, with the stock of its materials on a day. On failure, shows the reason and returns
 * undefined.
 */
export async function loadOrder(id: string, day?: string): Promise<ProductionOrderDetails | undefined> {
  const answer = await callApi<ProductionOrderDetails>('GET', day ? `${pathOf(id)}?date=${day}` : pathOf(id))
  if (answer.ok) return answer.data
  showToast(answer.message || 'تعذر تحميل بيانات أمر الإنتاج.', 'error')
  return undefined
}

export const wasIssued = (order: ProductionOrderDetails): boolean =>
  order.has_issued_materials || order.materialIssues.some(({ issued_quantity }) => issued_quantity > 0)

type Posting =
  | { kind: 'mat_issue_'; path: 'issue-materials' }
  | { kind: 'mat_ret_'; path: 'return-materials' }
  | { kind: 'fg_recv_'; path: 'receive-fg' }

/**
 * Returns the function that posts the input of one dialog. As long as it is unclear whether a posting was
 * booked, the same input is sent with the same key, so that the server books them only once.
 */
export function createPosting(orderId: string, { kind, path }: Posting) {
  let unanswered: { input: string; key: string } | undefined
  return async (posting: object): Promise<Answer<ProductionOrderDetails>> => {
    const input = JSON.stringify(posting)
    const key = unanswered?.input === input ? unanswered.key : `${kind}${orderId}_${Date.now()}`
    const answer = await callApi<ProductionOrderDetails>('POST', `${pathOf(orderId)}/${path}`, {
      ...posting,
      idempotencyKey: key,
    })
    const isUnclear = !answer.ok && (answer.status === 0 || answer.status >= 500 || answer.code === 'NO_JSON')
    unanswered = isUnclear ? { input, key } : undefined
    return answer
  }
}
