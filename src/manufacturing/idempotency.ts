import { textOf } from '../../core/text.ts'
import { db } from '../db/connections.ts'
import { insertRow } from '../db/rows.ts'
import { Refusal } from '../http/refusal.ts'
import type { RequestData } from '../http/requestFields.ts'
import { newRecordId } from './records.ts'
import { readField } from './requests.ts'

/** Postings that a page may repeat because it got no response. */
export type IdempotentOperationType =
  | 'MATERIAL_ISSUE'
  | 'MATERIAL_RETURN'
  | 'MATERIAL_REVERSAL'
  | 'COST_ALLOCATION'
  | 'SCRAP_RECORD'
  | 'FG_RECEIPT'
  | 'FG_REVERSAL'

/** Identifies one posting of a page, so that sending it twice books it once. */
export interface PostingKey {
  companyId: string
  operation: IdempotentOperationType
  orderId: string
  key: string
}

/** Undefined if the operation takes no key, or if the request has none. */
export function keyOf(
  companyId: string,
  orderId: string,
  operation: IdempotentOperationType | undefined,
  data: RequestData,
): PostingKey | undefined {
  const key = textOf(readField(data, 'idempotencyKey'))
  return operation && key ? { companyId, operation, orderId, key } : undefined
}

/**
 * Undefined if the posting was not booked yet. `answer` is undefined if it was not stored or cannot be
 * parsed.
 */
export function checkIdempotency<Answer>({
  companyId,
  operation,
  orderId,
  key,
}: PostingKey): { answer: Answer | undefined } | undefined {
  const stored = db.get<{ reference_id: string | null; result_payload: string | null }>(
    `SELECT reference_id, result_payload FROM manufacturing_idempotency_keys
     WHERE company_id = ? AND idempotency_key = ? AND operation_type = ?`,
    companyId,
    key,
    operation,
  )
  if (!stored) return undefined
  if (stored.reference_id !== orderId)
    throw new Refusal('مفتاح العملية (idempotencyKey) مستخدم مسبقاً لأمر إنتاج آخر.')
  return { answer: parseAnswer<Answer>(stored.result_payload) }
}

function parseAnswer<Answer>(payload: string | null): Answer | undefined {
  try {
    return payload ? JSON.parse(payload) : undefined
  } catch (error) {
    console.error('Failed to check manufacturing idempotency:', (error as Error).message)
    return undefined
  }
}

/** Stores the key. Call it inside the transaction of the posting; `saveAnswer` adds the answer afterwards. */
export function saveIdempotency({ companyId, operation, orderId, key }: PostingKey): void {
  insertRow('manufacturing_idempotency_keys', {
    id: newRecordId('manufacturing_idempotency_keys'),
    company_id: companyId,
    idempotency_key: key,
    operation_type: operation,
    reference_id: orderId,
  })
}

/** Stores the answer to a booked posting. A failure is only logged, because the posting itself is valid. */
export function saveAnswer({ companyId, operation, key }: PostingKey, answer: object): void {
  try {
    db.run(
      `UPDATE manufacturing_idempotency_keys SET result_payload = ?
       WHERE company_id = ? AND idempotency_key = ? AND operation_type = ?`,
      JSON.stringify(answer),
      companyId,
      key,
      operation,
    )
  } catch (error) {
    console.error('Failed to save manufacturing idempotency key:', (error as Error).message)
  }
}
