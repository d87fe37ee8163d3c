/**
 * Tells whether an invoice is filed with the tax authority, is being sent, or may have arrived without an
 * answer.
 */
import { MAY_BE_FILED, MAY_HAVE_ARRIVED, mayHaveArrived } from '../../core/einvoicing.ts'
import { newRowId } from '../db/codes.ts'
import { db } from '../db/connections.ts'
import { findOwned } from '../db/owned.ts'
import { insertRow } from '../db/rows.ts'
import { Refusal } from '../http/refusal.ts'
import { onStartup } from '../startup.ts'
import { registerUncertainSubmissions } from '../trading/invoices/einvoicing.ts'
import type { Invoice } from '../trading/invoices/invoices.ts'
import { type Actor, logExchange, nameOf } from './log.ts'
import { numbersLostInRestore, restoredAt } from './restored.ts'
import { environmentInForce, isSwitchedOn } from './settings.ts'
import { bindingSubmissions, type EtaSubmission, errorText, SUBMISSIONS } from './submissions.ts'

const beingSent = new Set<string>()

export const isBeingSent = (invoiceId: string): boolean => beingSent.has(invoiceId)

/** Marks the invoice as being sent while `send` runs, so that a second attempt is refused. */
export async function whileSending<T>(invoiceId: string, send: () => Promise<T>): Promise<T> {
  beingSent.add(invoiceId)
  try {
    return await send()
  } finally {
    beingSent.delete(invoiceId)
  }
}

/** Whether the authority has accepted the invoice, or the invoice is being sent. */
export const isFiled = (companyId: string, invoiceId: string): boolean =>
  isBeingSent(invoiceId) ||
  bindingSubmissions(companyId, invoiceId).some(
    ({ status, document_uuid }) => status === 'VALID' || (status === 'SUBMITTED' && document_uuid !== null),
  )

export function assertNotFiled({ company_id, id, invoice_number }: Invoice): void {
  if (isFiled(company_id, id))
    throw new Refusal(`الفاتورة (${invoice_number}) مرسلة بالفعل لمصلحة الضرائب، ولا يمكن إرسالها مرة أخرى.`)
}

/**
 * Whether the invoice may be at the authority without a record here: the last answer was lost, or a restored
 * backup is older than the submission.
 */
export function mayBeFiled({ company_id, id, created_at }: Invoice): boolean {
  const [latest] = bindingSubmissions(company_id, id)
  if (latest && mayHaveArrived(latest)) return true
  const restored = isSwitchedOn(company_id) ? restoredAt(company_id) : null
  return restored !== null && (latest ?? { created_at }).created_at < restored && !isFiled(company_id, id)
}

registerUncertainSubmissions({ mayBeFiled, numbersLostInRestore })

/**
 * Refuses to send an invoice that may have arrived, unless the user has confirmed that it is missing on the
 * portal. Checked again here, because the page may have been opened before the answer was lost.
 */
export function assertConfirmedMissing(companyId: string, invoiceId: string, wasMissing: boolean): void {
  const invoice = findOwned<Invoice>('sales_invoices', companyId, invoiceId)
  if (wasMissing || !invoice || !mayBeFiled(invoice)) return
  throw new Refusal(
    `ربما وصلت الفاتورة (${invoice.invoice_number}) إلى مصلحة الضرائب: راجع بوابة المصلحة قبل إرسالها مرة أخرى.`,
    { code: MAY_BE_FILED, remedy: { invoiceId } },
  )
}

/**
 * Records that the user has not found the invoice on the portal. The empty submission is newer than the
 * uncertain one, so the invoice can be sent again.
 */
export function confirmMissing(companyId: string, invoiceId: string, actor: Actor): void {
  const invoice = findOwned<Invoice>('sales_invoices', companyId, invoiceId)
  if (!invoice) throw new Refusal('فاتورة المبيعات غير موجودة.')
  if (!mayBeFiled(invoice)) return
  db.transaction(() => {
    insertRow(SUBMISSIONS, {
      id: newRowId('eta_sub_', SUBMISSIONS, 8),
      company_id: companyId,
      invoice_id: invoice.id,
      environment: environmentInForce(companyId),
      created_by: nameOf(actor),
    })
    logExchange(companyId, {
      action: 'CONFIRM_MISSING',
      status: 'SUCCESS',
      details: { invoiceNumber: invoice.invoice_number },
      by: { id: actor.id, name: nameOf(actor) },
    })
  })
}

/**
 * Runs at the start of the server: submissions that the last run left without an answer are closed, because
 * they would lock their invoices.
 */
function closeInterruptedSubmissions(): void {
  const interrupted = db.all<Pick<EtaSubmission, 'invoice_id'>>(
    `SELECT invoice_id FROM ${SUBMISSIONS} WHERE status = 'SUBMITTED' AND submission_uuid IS NULL`,
  )
  for (const { invoice_id } of interrupted) closeInterrupted(invoice_id)
}

onStartup('einvoices', closeInterruptedSubmissions)

/**
 * Closes submissions that never got a UUID, usually because the server stopped before the answer arrived.
 * Without a UUID their status cannot be queried.
 */
export function closeInterrupted(invoiceId: string): void {
  db.run(
    `UPDATE ${SUBMISSIONS} SET status = 'REJECTED', validation_errors = ?, updated_at = datetime('now')
     WHERE invoice_id = ? AND status = 'SUBMITTED' AND document_uuid IS NULL`,
    errorText(`لم يصل من مصلحة الضرائب رقم (UUID) لهذا الإرسال، ${MAY_HAVE_ARRIVED}.`),
    invoiceId,
  )
}
