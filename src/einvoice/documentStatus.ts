/** Status of documents at the tax authority after they have been sent: query and cancellation. */
import { textOf } from '../../core/text.ts'
import { db } from '../db/connections.ts'
import { updateRow } from '../db/rows.ts'
import { Refusal } from '../http/refusal.ts'
import { assertEgyptCompany } from './company.ts'
import { getAccessToken } from './connection.ts'
import { asRecord, type EtaBody, etaExchange, firstMessage, recordsIn } from './exchange.ts'
import { type Actor, logExchange, nameOf } from './log.ts'
import {
  type EtaSubmission,
  type EtaSubmissionStatus,
  findSubmission,
  publicUrl,
  SUBMISSIONS,
} from './submissions.ts'

export interface RefreshResult {
  success: true
  status: EtaSubmissionStatus
  /** The status in the authority's own wording. */
  etaStatus: string
  documentUuid: string
  longId: string | null
  publicUrl: string | null
  validationErrors?: unknown[]
  message: string
}

/** Any other status means that the authority has not decided yet. */
const STATUSES: Readonly<Record<string, EtaSubmissionStatus>> = {
  valid: 'VALID',
  invalid: 'INVALID',
  cancelled: 'CANCELLED',
  rejected: 'REJECTED',
}

export async function refreshSubmissionStatus(
  companyId: string,
  submissionIdOrInvoiceId: string,
  actor: Actor | null = null,
): Promise<RefreshResult> {
  assertEgyptCompany(companyId)
  const submission = findSubmission(companyId, submissionIdOrInvoiceId)
  if (!submission) throw new Refusal('سجل الإرسال الضريبي غير موجود.')
  const { document_uuid: uuid, environment } = submission
  if (!uuid) throw new Refusal('لا يوجد UUID مسجل لهذه الفاتورة لدى مصلحة الضرائب بعد.')

  const token = await getAccessToken(companyId)
  const { ok, status, statusText, body } = await etaExchange('details', environment, { token, uuid })
  if (!ok || !body) {
    const reason = firstMessage(body?.error, statusText)
    throw new Refusal(`تعذر الاستعلام عن حالة الفاتورة من مصلحة الضرائب (كود ${status}): ${reason}`)
  }
  return saveStatus(submission, uuid, body, actor)
}

function saveStatus(
  { id, company_id, environment, long_id, public_url }: EtaSubmission,
  documentUuid: string,
  body: EtaBody,
  actor: Actor | null,
): RefreshResult {
  const etaStatus = textOf(body.status) || 'Submitted'
  const status = STATUSES[etaStatus.toLowerCase()] ?? 'SUBMITTED'
  const longId = textOf(body.longId) || long_id
  const link = longId ? publicUrl(environment, documentUuid, longId) : public_url
  const validationErrors = failedSteps(body)
  db.transaction(() => {
    updateRow(SUBMISSIONS, id, {
      status,
      long_id: longId,
      public_url: link,
      validation_errors: validationErrors?.length ? JSON.stringify(validationErrors) : null,
      response_payload: JSON.stringify(body),
    })
    logExchange(company_id, {
      action: 'REFRESH_STATUS',
      status,
      details: { submissionId: id, uuid: documentUuid, etaStatus },
      by: { ...actor, name: nameOf(actor) },
    })
  })
  return {
    success: true,
    status,
    etaStatus,
    documentUuid,
    longId,
    publicUrl: link,
    validationErrors,
    message: MESSAGES[status] ?? `حالة الفاتورة الحالية في مصلحة الضرائب: ${etaStatus}`,
  }
}

const MESSAGES: Partial<Record<EtaSubmissionStatus, string>> = {
  VALID: 'الفاتورة معتمدة وصالحة بالكامل (Valid) في مصلحة الضرائب المصرية.',
  INVALID: 'تم فحص الفاتورة من الضرائب ووردت أخطاء تحقق (Invalid).',
}

function failedSteps({ validationResults }: EtaBody): EtaBody[] | undefined {
  const steps = asRecord(validationResults)?.validationSteps
  if (!Array.isArray(steps)) return undefined
  return recordsIn(steps).filter((step) => textOf(step.status).toLowerCase() === 'invalid')
}

/** Asks the authority to cancel a document. The invoice itself does not change. */
export async function cancelEtaDocument(
  companyId: string,
  submissionIdOrInvoiceId: string,
  reason = '',
  actor: Actor | null = null,
) {
  assertEgyptCompany(companyId)
  const submission = findSubmission(companyId, submissionIdOrInvoiceId, (row) => row.document_uuid !== null)
  const uuid = submission?.document_uuid
  if (!submission || !uuid) throw new Refusal('سجل الفاتورة الإلكترونية أو المعرّف الضريبي UUID غير موجود.')

  const token = await getAccessToken(companyId)
  const { ok, status, statusText, body } = await etaExchange('cancellation', submission.environment, {
    token,
    uuid,
    reason: reason.trim() || 'إلغاء الفاتورة بناءً على طلب الممول',
  })
  if (!ok) {
    const [detail] = recordsIn(asRecord(body?.error)?.details)
    const why = firstMessage(detail, body?.error, statusText)
    throw new Refusal(`تعذر إلغاء الفاتورة في مصلحة الضرائب (كود ${status}): ${why}`)
  }
  const { id } = submission
  db.transaction(() => {
    updateRow(SUBMISSIONS, id, { status: 'CANCELLED' })
    logExchange(companyId, {
      action: 'CANCEL_DOCUMENT',
      status: 'SUCCESS',
      details: { submissionId: id, uuid, reason },
      by: { ...actor, name: nameOf(actor) },
    })
  })
  const message = 'تم إرسال طلب إلغاء الفاتورة الإلكترونية لمصلحة الضرائب المصرية بنجاح.'
  return { success: true, status: 'CANCELLED', message } as const
}
