/** Invoices that are filed at a time which somebody has chosen. */
import { formatDateTime, nowUtc, toCanonicalUtc } from '../../core/dates.ts'
import { mayHaveArrived } from '../../core/einvoicing.ts'
import { isPosted, isVoid } from '../../core/invoiceStates.ts'
import { textOf } from '../../core/text.ts'
import { getSystemTimezone, isValidTimezone } from '../../core/timezones.ts'
import { isGone } from '../access/deletedCompanies.ts'
import { newRowId } from '../db/codes.ts'
import { db } from '../db/connections.ts'
import { findOwned } from '../db/owned.ts'
import { insertRow, updateRow } from '../db/rows.ts'
import type { Ctx } from '../http/context.ts'
import { Refusal } from '../http/refusal.ts'
import type { Invoice } from '../trading/invoices/invoices.ts'
import { assertEgyptCompany } from './company.ts'
import { assertNotFiled, isFiled, isOnItsWay } from './filed.ts'
import { type Actor, logExchange, nameOf } from './log.ts'
import { submitInvoice, toldOf } from './sending.ts'
import { assertSwitchedOn, environmentInForce, getEtaSettings } from './settings.ts'
import {
  bindingSubmissions,
  type EtaSubmission,
  errorText,
  findSubmission,
  SUBMISSIONS,
} from './submissions.ts'

const HOUR_MS = 3_600_000

/** Notes that an invoice is to be filed later. The document is written when its time has come. */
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
    dropEarlierTime(invoice.id)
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

/** An invoice is sent once, so the time that was chosen last holds. */
function dropEarlierTime(invoiceId: string): void {
  db.run(
    `UPDATE ${SUBMISSIONS} SET status = 'CANCELLED', validation_errors = ?, updated_at = datetime('now')
     WHERE invoice_id = ? AND status = 'QUEUED'`,
    errorText('أُلغيت الجدولة لأن موعداً آخر حُدد بعدها.'),
    invoiceId,
  )
}

/** A form's field for date and time names no zone: it is the company's clock that it shows. */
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

/** Withdraws what has not been sent yet. */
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
  if (isOnItsWay(invoice_id)) throw new Refusal('الفاتورة قيد الإرسال الآن، ولم يعد ممكناً إلغاء جدولتها.')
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

let isAtWork = false

/** Sends what is due, one after the other. Only what has certainly not arrived goes on waiting. */
export async function sendDueInvoices(): Promise<void> {
  if (isAtWork) return
  isAtWork = true
  try {
    correctTimes()
    for (let due = nextDue(); due; due = nextDue()) await sendScheduled(due)
  } catch (error) {
    console.warn('[EInvoice] Scheduled submissions:', (error as Error).message)
  } finally {
    isAtWork = false
  }
}

/**
 * What was scheduled by a clock that was ahead, perhaps by a year, waits from now on for as long as it was meant to then.
 */
function correctTimes(): void {
  const ahead = "(julianday(created_at) - julianday('now'))"
  db.run(
    `UPDATE ${SUBMISSIONS} SET created_at = datetime('now'),
       scheduled_at = strftime('%Y-%m-%dT%H:%M:%fZ', julianday(scheduled_at) - ${ahead})
     WHERE status = 'QUEUED' AND ${ahead} * 24 > 1`,
  )
}

/** What could not be sent has its reason, and is tried again a quarter of an hour later. */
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

/** Why nobody wants an invoice to be sent any more. What was meant as a trial must never be filed for real. */
function obstacleTo({ id, company_id, invoice_id, environment }: EtaSubmission): string | undefined {
  if (isGone(company_id)) return 'أُلغيت الجدولة لأن المنشأة حُذفت نهائياً.'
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
  const obstacle = obstacleTo(due)
  if (obstacle)
    return updateRow(SUBMISSIONS, id, { status: 'CANCELLED', validation_errors: errorText(obstacle) })
  try {
    await submitInvoice(company_id, invoice_id, {}, created_by ? { name: created_by } : null, due)
  } catch (error) {
    // It could not even be written or signed.
    updateRow(SUBMISSIONS, id, { validation_errors: errorText(toldOf(error)) })
  }
  const sent = findOwned<EtaSubmission>(SUBMISSIONS, company_id, id)
  if (sent && hasNotLeft(sent)) updateRow(SUBMISSIONS, id, { status: 'QUEUED' })
}

/** The authority has not answered, and there was no way to it. */
const hasNotLeft = (submission: EtaSubmission): boolean =>
  submission.status === 'REJECTED' && submission.response_payload === null && !mayHaveArrived(submission)
