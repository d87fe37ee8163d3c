import { nowUtc } from '../../core/dates.ts'
import { MAY_HAVE_ARRIVED } from '../../core/einvoicing.ts'
import { isPosted } from '../../core/invoiceStates.ts'
import { textOf } from '../../core/text.ts'
import { newRowId } from '../db/codes.ts'
import { db } from '../db/connections.ts'
import { DECLARED_CONTENTS } from '../db/einvoiceTables.ts'
import { findOwned } from '../db/owned.ts'
import { insertRow, updateRow } from '../db/rows.ts'
import { Refusal } from '../http/refusal.ts'
import type { Invoice } from '../trading/invoices/invoices.ts'
import { requestAccessToken } from './connection.ts'
import { type DocumentOptions, type EtaDocument, prepareInvoiceDocument } from './document.ts'
import { type EtaAnswer, type EtaBody, etaExchange, firstMessage, recordsIn } from './exchange.ts'
import { assertNotFiled, closeInterrupted, whileSending } from './filed.ts'
import { type Actor, logExchange, nameOf } from './log.ts'
import { assertSwitchedOn, type EtaSettings } from './settings.ts'
import { signDocument } from './signing.ts'
import {
  type EtaSubmission,
  type EtaSubmissionStatus,
  errorText,
  publicUrl,
  SUBMISSIONS,
} from './submissions.ts'

export interface SubmissionResult {
  success: boolean
  localSubmissionId: string
  status: EtaSubmissionStatus
  message: string
  submissionId?: string
  documentUuid?: string | null
  longId?: string | null
  publicUrl?: string | null
  documentTypeVersion?: string
  errors?: unknown
}

interface Delivery {
  /** Id of the row in `eta_submissions`. */
  id: string
  invoice: Invoice
  document: EtaDocument
  settings: EtaSettings
  actor: Actor | null
}

/**
 * Signs an invoice and files it with the tax authority. Each attempt has its own row; a scheduled one already
 * has it. Throws a `Refusal`, and writes nothing, if the invoice cannot be sent. After that, failures are
 * returned as a result.
 */
export async function submitInvoice(
  companyId: string,
  invoiceId: string,
  options: DocumentOptions = {},
  actor: Actor | null = null,
  scheduled?: EtaSubmission,
): Promise<SubmissionResult> {
  const { document, canonical, invoice, settings } = prepareInvoiceDocument(companyId, invoiceId, options)
  if (!isPosted(invoice))
    throw new Refusal('لا يمكن إرسال الفاتورة لمصلحة الضرائب إلا بعد ترحيلها (POSTED أو PAID).')
  assertSwitchedOn(settings)
  assertNotFiled(invoice)

  return whileSending(invoice.id, async () => {
    const signed = await signDocument(document, canonical, settings)
    assertUnchanged(invoice)
    const id = openSubmission(invoice, signed, settings, actor, scheduled)
    return deliver({ id, invoice, document: signed, settings, actor })
  })
}

/** Refuses to send an invoice that was edited while its document was being signed. */
function assertUnchanged({ company_id, id, updated_at }: Invoice): void {
  if (findOwned<Invoice>('sales_invoices', company_id, id)?.updated_at !== updated_at)
    throw new Refusal('تغيرت الفاتورة أثناء تجهيزها للإرسال. يرجى إعادة المحاولة.')
}

function openSubmission(
  { id: invoice_id, company_id }: Invoice,
  document: EtaDocument,
  { environment }: EtaSettings,
  actor: Actor | null,
  scheduled?: EtaSubmission,
): string {
  const id = scheduled?.id ?? newRowId('eta_sub_', SUBMISSIONS, 8)
  const attempt = {
    status: 'SUBMITTED',
    environment,
    submitted_at: nowUtc(),
    request_payload: JSON.stringify(document),
  }
  db.transaction(() => {
    closeInterrupted(invoice_id)
    if (scheduled) updateRow(SUBMISSIONS, id, attempt)
    else insertRow(SUBMISSIONS, { id, company_id, invoice_id, ...attempt, created_by: nameOf(actor) })
    db.run(`UPDATE ${SUBMISSIONS} SET filed_contents = ${DECLARED_CONTENTS} WHERE id = ?`, id)
  })
  return id
}

/** The message for the user. Unexpected errors are logged, and their text stays on the server. */
export function messageFor(error: unknown): string {
  if (error instanceof Refusal) return error.message
  console.error('[EInvoice] Submission failed:', error)
  return 'حدث خطأ غير متوقع في الخادم'
}

async function deliver(delivery: Delivery): Promise<SubmissionResult> {
  const { id, document, settings } = delivery
  try {
    const token = await requestAccessToken(settings)
    const answer = await etaExchange('submission', settings.environment, { token, document })
    const { ok, status, statusText, body } = answer
    if (ok && body && textOf(body.submissionId)) return saveAnswer(delivery, body)
    const note = mayHaveBeenAccepted(answer) ? { note: MAY_HAVE_ARRIVED } : {}
    const errors = JSON.stringify({ ...(body ?? { statusText }), ...note })
    updateRow(SUBMISSIONS, id, { status: 'REJECTED', validation_errors: errors, response_payload: errors })
    const message = `رفض خادم مصلحة الضرائب الطلب (كود ${status}): ${reasonOf(answer)}`
    return rejected(id, message, body ?? undefined)
  } catch (error) {
    const message = messageFor(error)
    updateRow(SUBMISSIONS, id, { status: 'REJECTED', validation_errors: errorText(message) })
    return rejected(id, `تعذر إرسال الفاتورة لمصلحة الضرائب: ${message}`)
  }
}

const mayHaveBeenAccepted = ({ ok, status, body }: EtaAnswer): boolean =>
  status >= 500 || (ok && recordsIn(body?.rejectedDocuments).length === 0)

/** If the authority rejects all documents, the reason stands at the document, not at the answer. */
function reasonOf(answer: EtaAnswer): string {
  const { statusText, body } = answer
  const [refused] = recordsIn(body?.rejectedDocuments)
  const reason = firstMessage(body?.error, body?.message, refused?.error, statusText)
  return mayHaveBeenAccepted(answer) ? `${reason}، ${MAY_HAVE_ARRIVED}` : reason
}

const rejected = (localSubmissionId: string, message: string, errors?: unknown): SubmissionResult => ({
  success: false,
  localSubmissionId,
  status: 'REJECTED',
  message,
  errors,
})

function saveAnswer({ id, invoice, document, settings, actor }: Delivery, body: EtaBody): SubmissionResult {
  const [accepted] = recordsIn(body.acceptedDocuments)
  const [refused] = recordsIn(body.rejectedDocuments)
  const status = refused && !accepted ? 'REJECTED' : 'SUBMITTED'
  const submissionId = textOf(body.submissionId)
  const uuid = textOf(accepted?.uuid) || null
  const longId = textOf(accepted?.longId) || null
  const link = publicUrl(settings.environment, uuid, longId)
  const errors = refused && (refused.error ?? refused)
  const { documentTypeVersion } = document
  db.transaction(() => {
    updateRow(SUBMISSIONS, id, {
      status,
      submission_uuid: submissionId,
      document_uuid: uuid,
      long_id: longId,
      public_url: link,
      validation_errors: errors ? JSON.stringify(errors) : null,
      response_payload: JSON.stringify(body),
    })
    logExchange(invoice.company_id, {
      action: 'SUBMIT_INVOICE',
      status,
      details: { invoiceNumber: invoice.invoice_number, submissionId, uuid, documentTypeVersion, status },
      by: { ...actor, name: nameOf(actor) },
    })
  })
  return {
    success: status !== 'REJECTED',
    localSubmissionId: id,
    submissionId,
    documentUuid: uuid,
    longId,
    publicUrl: link,
    status,
    documentTypeVersion,
    errors,
    message:
      status === 'REJECTED'
        ? 'تم رفض الفاتورة من مصلحة الضرائب لوجود أخطاء في التحقق.'
        : 'تم استلام الفاتورة بنجاح من خادم مصلحة الضرائب المصرية وجاري التحقق النهائي (استخدم زر تحديث الحالة لمراجعة الاعتماد النهائي Valid/Invalid).',
  }
}
