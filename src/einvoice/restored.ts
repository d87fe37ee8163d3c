/**
 * Keeps the filing of invoices consistent after a restore: the tax authority keeps documents that were filed
 * after the backup was made.
 */
import { MAY_HAVE_ARRIVED } from '../../core/einvoicing.ts'
import { settings } from '../company/settings.ts'
import { Connection } from '../db/connection.ts'
import { DECLARED_CONTENTS, IS_FILED } from '../db/einvoiceTables.ts'

const RESTORED_AT = 'eta_restored_at'
const LOST_NUMBERS = 'eta_forgotten_numbers'

/** When a backup last replaced the data, or null. */
export const restoredAt = (companyId: string): string | null => settings.read(companyId, RESTORED_AT)

/**
 * The highest filed invoice number of each series, among invoices that a restore has removed. New invoices
 * must continue after these numbers.
 */
export const numbersLostInRestore = (companyId: string): string[] =>
  JSON.parse(settings.read(companyId, LOST_NUMBERS) || '[]')

/**
 * Prepares a backup that is about to replace the company's file: copies the submissions and logs that the present file
 * has in addition, if that file can be read, ends waiting submissions, and marks those that differ from their invoice.
 */
export function preserveFilings(backup: string, present: string): void {
  const file = new Connection(backup, ['foreign_keys = ON'])
  try {
    copyFilings(file, present)
    file.transaction(() => {
      rejectWaitingSubmissions(file)
      markDifferentInvoices(file)
    })
  } finally {
    file.close()
  }
}

/** Rejects submissions that were waiting at the time of the backup, because they may have been sent since. */
function rejectWaitingSubmissions(file: Connection): void {
  file.run(
    `UPDATE eta_submissions SET status = 'REJECTED', validation_errors = ?, updated_at = datetime('now')
     WHERE status = 'QUEUED' OR (status = 'SUBMITTED' AND document_uuid IS NULL)`,
    JSON.stringify({ error: `انتهى انتظار هذا الإرسال باستعادة نسخة احتياطية، ${MAY_HAVE_ARRIVED}.` }),
  )
  for (const { id, now } of file.all<{ id: string; now: string }>(
    "SELECT id, datetime('now') AS now FROM companies",
  ))
    writeSetting(file, id, RESTORED_AT, now)
}

/** Marks filed invoices that had other contents, or were drafts, when the backup was made. */
function markDifferentInvoices(file: Connection): void {
  file.run(
    `UPDATE eta_submissions SET restored_as = CASE
       WHEN filed_contents <> ${DECLARED_CONTENTS} THEN 'OTHER'
       WHEN (SELECT status FROM sales_invoices WHERE id = invoice_id) = 'DRAFT' THEN 'DRAFT' END
     WHERE ${IS_FILED}`,
  )
}

function writeSetting(file: Connection, companyId: string, key: string, value: string): void {
  file.run(
    `INSERT OR REPLACE INTO company_settings (id, company_id, setting_key, setting_value, setting_group)
     VALUES (?, ?, ?, ?, 'eta')`,
    `${companyId}_${key}`,
    companyId,
    key,
    value,
  )
}

function copyFilings(file: Connection, present: string): void {
  try {
    file.run('ATTACH ? AS present', present)
    file.transaction(() => {
      copyRows(file, 'eta_submissions', 'invoice_id IN (SELECT id FROM sales_invoices)')
      copyRows(file, 'eta_audit_logs')
      saveLostNumbers(file)
    })
  } catch (error) {
    console.warn('[EInvoice] Could not read the submissions since the backup:', (error as Error).message)
  }
}

function copyRows(file: Connection, table: string, condition = 'TRUE'): void {
  const columns = file.all<{ name: string }>('SELECT name FROM pragma_table_info(?)', table)
  const names = columns.map(({ name }) => name).join(', ')
  file.run(
    `INSERT OR REPLACE INTO main.${table} (${names}) SELECT ${names} FROM present.${table} latest
     WHERE company_id IN (SELECT id FROM main.companies) AND ${condition} AND NOT EXISTS (
       SELECT 1 FROM main.${table} known WHERE known.id = latest.id AND known.status = latest.status)
     ORDER BY created_at, rowid`,
  )
}

/**
 * Stores the numbers of filed invoices that the backup does not contain, so that new invoices do not reuse
 * them.
 */
function saveLostNumbers(file: Connection): void {
  const filed = file.all<{ company_id: string; number: string }>(
    `SELECT company_id, details ->> 'invoiceNumber' AS number FROM main.eta_audit_logs log
     WHERE action = 'SUBMIT_INVOICE' AND status = 'SUBMITTED' AND NOT EXISTS (
       SELECT 1 FROM main.sales_invoices invoice
       WHERE invoice.company_id = log.company_id AND invoice_number = details ->> 'invoiceNumber')`,
  )
  for (const [companyId, numbers] of Map.groupBy(filed, ({ company_id }) => company_id)) {
    const series = Map.groupBy(numbers, ({ number }) => number.replace(/\d+$/, ''))
    const last = [...series.values()].map((group) => highest(group.map(({ number }) => number)))
    writeSetting(file, companyId, LOST_NUMBERS, JSON.stringify(last))
  }
}

const highest = (numbers: string[]): string | undefined =>
  numbers.sort((a, b) => a.length - b.length || (a < b ? -1 : 1)).at(-1)
