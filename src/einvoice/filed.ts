/** Which invoices are with the tax authority, on their way there, or were lost on it. */
import { MAY_HAVE_ARRIVED } from '../../core/einvoicing.ts'
import { db } from '../db/connections.ts'
import { Refusal } from '../http/refusal.ts'
import { onStartup } from '../startup.ts'
import type { Invoice } from '../trading/invoices/invoices.ts'
import { bindingSubmissions, type EtaSubmission, errorText, SUBMISSIONS } from './submissions.ts'

/** Invoices that are being signed or sent right now. */
const underWay = new Set<string>()

export const isOnItsWay = (invoiceId: string): boolean => underWay.has(invoiceId)

/** Signs and sends an invoice; nobody else can do so meanwhile. */
export async function onItsWay<T>(invoiceId: string, send: () => Promise<T>): Promise<T> {
  underWay.add(invoiceId)
  try {
    return await send()
  } finally {
    underWay.delete(invoiceId)
  }
}

/** Whether the authority has the invoice, or is about to get it. */
export const isFiled = (companyId: string, invoiceId: string): boolean =>
  isOnItsWay(invoiceId) ||
  bindingSubmissions(companyId, invoiceId).some(
    ({ status, document_uuid }) => status === 'VALID' || (status === 'SUBMITTED' && document_uuid !== null),
  )

export function assertNotFiled({ company_id, id, invoice_number }: Invoice): void {
  if (isFiled(company_id, id))
    throw new Refusal(`الفاتورة (${invoice_number}) مرسلة بالفعل لمصلحة الضرائب، ولا يمكن إرسالها مرة أخرى.`)
}

/** Ends what the last run of the server has left without an answer: no longer than that is its invoice locked. */
function endInterruptedSubmissions(): void {
  const interrupted = db.all<Pick<EtaSubmission, 'invoice_id'>>(
    `SELECT invoice_id FROM ${SUBMISSIONS} WHERE status = 'SUBMITTED' AND submission_uuid IS NULL`,
  )
  for (const { invoice_id } of interrupted) endInterrupted(invoice_id)
}

onStartup('einvoices', endInterruptedSubmissions)

/** As a rule the server was stopped before the answer came. What has no name at the authority cannot be followed. */
export function endInterrupted(invoiceId: string): void {
  db.run(
    `UPDATE ${SUBMISSIONS} SET status = 'REJECTED', validation_errors = ?, updated_at = datetime('now')
     WHERE invoice_id = ? AND status = 'SUBMITTED' AND document_uuid IS NULL`,
    errorText(`لم يصل من مصلحة الضرائب رقم (UUID) لهذا الإرسال، ${MAY_HAVE_ARRIVED}.`),
    invoiceId,
  )
}
