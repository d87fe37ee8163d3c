/** Files invoices with the tax authority at a scheduled time. */
import { formatDateTime, nowUtc, toCanonicalUtc } from '../../core/dates.ts'
import { mayHaveArrived } from '../../core/einvoicing.ts'
import { isPosted, isVoid } from '../../core/invoiceStates.ts'
import { textOf } from '../../core/text.ts'
import { getSystemTimezone, isValidTimezone } from '../../core/timezones.ts'
import { isDeletedFromPlatform } from '../access/deletedCompanies.ts'
import { newRowId } from '../db/codes.ts'
import { db } from '../db/connections.ts'
import { findOwned } from '../db/owned.ts'
import { insertRow, updateRow } from '../db/rows.ts'
import type { Ctx } from '../http/context.ts'
import { Refusal } from '../http/refusal.ts'
import type { Invoice } from '../trading/invoices/invoices.ts'
import { assertEgyptCompany } from './company.ts'
import { assertNotFiled, isBeingSent, isFiled } from './filed.ts'
import { type Actor, logExchange, nameOf } from './log.ts'
import { messageFor, submitInvoice } from './sending.ts'
import { assertSwitchedOn, environmentInForce, getEtaSettings } from './settings.ts'
import {
  bindingSubmissions,
  type EtaSubmission,
  errorText,
  findSubmission,
  SUBMISSIONS,
} from './submissions.ts'

const HOUR_MS = 3_600_000

/** Schedules an invoice. Its document is built when the time has come. */
export function scheduleSubmission(ctx: Ctx, invoiceId: string, scheduledAt: unknown) {
  const { companyId, user } = ctx
  const settings = getEtaSettings(companyId)
  const invoice = findOwned<Invoice>('sales_invoices', companyId, invoiceId)
  if (!invoice) throw new Refusal('فاتورة المبيعات غير موجودة.')
  if (!isPosted(invoice)) throw new Refusal('لا يمكن جدولة الفاتورة للإرسال الضريبي إلا بعد ترحيلها.')
  assertSwitchedOn(settings)
  assertNotFiled(invoice)

  const zone = isValidTimezone(ctx.clientTimezone) ? ctx.clientTimezone : getSystemTimezone()
  const instant = instantOf(textOf(scheduledAt), zone)
  const submissionId = newRowId('eta_sub_', SUBMISSIONS, 8)
  db.transaction(() => {
    cancelEarlierSchedule(invoice.id)
    insertRow(SUBMISSIONS, {
      id: submissionId,
      company_id: companyId,
      invoice_id: invoice.id,
      status: 'QUEUED',
      environment: settings.environment,
      scheduled_at: instant,
      created_by: nameOf(user),
    })
    logExchange(companyId, {
      action: 'SCHEDULE_SUBMISSION',
      status: 'SUCCESS',
      details: { invoiceNumber: invoice.invoice_number, scheduledAt: instant },
      by: { id: user.id, name: nameOf(user) },
    })
  })
  const time = formatDateTime(instant, { timeZone: zone })
  return {
    success: true,
    submissionId,
    status: 'QUEUED',
    scheduledAt: instant,
    message: `تم جدولة الفاتورة (${invoice.invoice_number}) بنجاح للإرسال إلى مصلحة الضرائب في: ${time}.`,
  } as const
}

/** Cancels an earlier schedule of the invoice, because an invoice is sent only once. */
function cancelEarlierSchedule(invoiceId: string): void {
  db.run(
    `UPDATE ${SUBMISSIONS} SET status = 'CANCELLED', validation_errors = ?, updated_at = datetime('now')
     WHERE invoice_id = ? AND status = 'QUEUED'`,
    errorText('أُلغيت الجدولة لأن موعداً آخر حُدد بعدها.'),
    invoiceId,
  )
}

/** Reads a date-time field without a zone in the given zone. Defaults to one hour from now. */
function instantOf(text: string, zone: string): string {
  if (!text) return new Date(Date.now() + HOUR_MS).toISOString()
  const isLocal = /^\d{4}-\d\d-\d\d([T ][\d:.]+)?$/.test(text)
  const instant = toCanonicalUtc(isLocal ? instantIn(zone, text) : text)
  if (!instant) throw new Refusal('موعد الإرسال المجدول غير صالح.')
  return instant
}

function instantIn(zone: string, localTime: string): string | null {
  try {
    return Temporal.PlainDateTime.from(localTime).toZonedDateTime(zone).toInstant().toString()
  } catch {
    return null
  }
}

const isWaiting = ({ status }: EtaSubmission): boolean => ['QUEUED', 'NOT_SUBMITTED'].includes(status)

export function cancelScheduledSubmission(
  companyId: string,
  idOrInvoiceId: string,
  actor: Actor | null = null,
) {
  assertEgyptCompany(companyId)
  const submission = findSubmission(companyId, idOrInvoiceId, isWaiting)
  if (!submission) throw new Refusal('سجل الإرسال الضريبي غير موجود.')
  const { id, status, invoice_id } = submission
  if (!isWaiting(submission))
    throw new Refusal(`لا يمكن إلغاء الإرسال بحالة (${status}). يمكن إلغاء العمليات المجدولة فقط.`)
  if (isBeingSent(invoice_id)) throw new Refusal('الفاتورة قيد الإرسال الآن، ولم يعد ممكناً إلغاء جدولتها.')
  db.transaction(() => {
    updateRow(SUBMISSIONS, id, { status: 'CANCELLED' })
    logExchange(companyId, {
      action: 'CANCEL_SUBMISSION',
      status: 'SUCCESS',
      details: { submissionId: id },
      by: { ...actor, name: nameOf(actor) },
    })
  })
  return { success: true, message: 'تم إلغاء جدولة الإرسال الضريبي بنجاح.' } as const
}

let isSending = false

/**
 * Sends all submissions that are due, one after the other. One that certainly did not arrive stays queued for
 * another attempt.
 */
export async function sendDueInvoices(): Promise<void> {
  if (isSending) return
  isSending = true
  try {
    correctClockErrors()
    for (let due = nextDue(); due; due = nextDue()) await sendScheduled(due)
  } catch (error) {
    console.warn('[EInvoice] Sending scheduled submissions failed:', (error as Error).message)
  } finally {
    isSending = false
  }
}

/**
 * If the clock was ahead when an invoice was scheduled, moves the time back by the difference, so that the
 * intended delay stays the same.
 */
function correctClockErrors(): void {
  const ahead = "(julianday(created_at) - julianday('now'))"
  db.run(
    `UPDATE ${SUBMISSIONS} SET created_at = datetime('now'),
       scheduled_at = strftime('%Y-%m-%dT%H:%M:%fZ', julianday(scheduled_at) - ${ahead})
     WHERE status = 'QUEUED' AND ${ahead} * 24 > 1`,
  )
}

/** The next due submission. One that failed is due again after 15 minutes. */
const nextDue = (): EtaSubmission | undefined =>
  db.get<EtaSubmission>(
    `SELECT * FROM ${SUBMISSIONS}
     WHERE status = 'QUEUED' AND scheduled_at <= ?
       AND (validation_errors IS NULL OR updated_at NOT BETWEEN datetime('now', '-15 minutes') AND datetime('now'))
       AND company_id IN (
         SELECT company_id FROM company_settings WHERE setting_key = 'eta_enabled' AND setting_value IN ('true', '1'))
     ORDER BY scheduled_at LIMIT 1`,
    nowUtc(),
  )

/**
 * The reason for not sending a scheduled invoice any more. An invoice that was scheduled for the test system
 * must not be filed in production.
 */
function cancellationReason({ id, company_id, invoice_id, environment }: EtaSubmission): string | undefined {
  if (isDeletedFromPlatform(company_id)) return 'أُلغيت الجدولة لأن المنشأة حُذفت نهائياً.'
  const invoice = findOwned<Invoice>('sales_invoices', company_id, invoice_id)
  if (invoice && isVoid(invoice)) return 'أُلغيت الجدولة لأن الفاتورة ملغاة.'
  if (isFiled(company_id, invoice_id)) return 'أُلغيت الجدولة لأن الفاتورة مرسلة بالفعل لمصلحة الضرائب.'
  if (environment !== environmentInForce(company_id)) return 'أُلغيت الجدولة لأن بيئة التشغيل تغيرت بعدها.'
  const [latest] = bindingSubmissions(company_id, invoice_id)
  if (latest && latest.id !== id && mayHaveArrived(latest))
    return 'أُلغيت الجدولة لأن الفاتورة أُرسلت بعدها، ولا يُعرف هل وصلت.'
  return undefined
}

async function sendScheduled(due: EtaSubmission): Promise<void> {
  const { id, company_id, invoice_id, created_by } = due
  const obstacle = cancellationReason(due)
  if (obstacle)
    return updateRow(SUBMISSIONS, id, { status: 'CANCELLED', validation_errors: errorText(obstacle) })
  try {
    await submitInvoice(company_id, invoice_id, {}, created_by ? { name: created_by } : null, due)
  } catch (error) {
    // Building or signing the document failed.
    updateRow(SUBMISSIONS, id, { validation_errors: errorText(messageFor(error)) })
  }
  const sent = findOwned<EtaSubmission>(SUBMISSIONS, company_id, id)
  if (sent && hasCertainlyNotArrived(sent)) updateRow(SUBMISSIONS, id, { status: 'QUEUED' })
}

/** Whether no connection was made, so that the document certainly did not arrive. */
const hasCertainlyNotArrived = (submission: EtaSubmission): boolean =>
  submission.status === 'REJECTED' && submission.response_payload === null && !mayHaveArrived(submission)
