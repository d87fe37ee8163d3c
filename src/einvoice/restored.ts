/** What a restore leaves of electronic invoices. The authority keeps what it has, whatever a backup knows of it. */
import { MAY_HAVE_ARRIVED } from '../../core/einvoicing.ts'
import { settings } from '../company/settings.ts'
import { Connection } from '../db/connection.ts'
import { flushFile } from '../db/files.ts'

const RESTORED_AT = 'eta_restored_at'
const FORGOTTEN = 'eta_forgotten_numbers'

/** When a backup took the place of the data; null where none has. */
export const restoredAt = (companyId: string): string | null => settings.read(companyId, RESTORED_AT)

/** The last numbers that were filed of invoices which a restore has taken away, one of each series. */
export const forgottenNumbers = (companyId: string): string[] =>
  JSON.parse(settings.read(companyId, FORGOTTEN) || '[]')

/**
 * Prepares a backup that is about to replace the company's file: nothing in it waits to be sent any more, and it learns from the
 * present file, as far as that can be read, what was filed since.
 */
export function rememberFilings(backup: string, present: string): void {
  const file = new Connection(backup, ['foreign_keys = ON'])
  try {
    takeOver(file, present)
    file.transaction(() => endWaiting(file))
  } finally {
    file.close()
  }
  flushFile(backup)
}

/** What waited for its time or for an answer may have been sent since. */
function endWaiting(file: Connection): void {
  file.run(
    `UPDATE eta_submissions SET status = 'REJECTED', validation_errors = ?, updated_at = datetime('now')
     WHERE status = 'QUEUED' OR (status = 'SUBMITTED' AND document_uuid IS NULL)`,
    JSON.stringify({ error: `انتهى انتظار هذا الإرسال باستعادة نسخة احتياطية، ${MAY_HAVE_ARRIVED}.` }),
  )
  for (const { id, now } of file.all<{ id: string; now: string }>(
    "SELECT id, datetime('now') AS now FROM companies",
  ))
    keep(file, id, RESTORED_AT, now)
}

function keep(file: Connection, companyId: string, key: string, value: string): void {
  file.run(
    `INSERT OR REPLACE INTO company_settings (id, company_id, setting_key, setting_value, setting_group)
     VALUES (?, ?, ?, ?, 'eta')`,
    `${companyId}_${key}`,
    companyId,
    key,
    value,
  )
}

function takeOver(file: Connection, present: string): void {
  try {
    file.run('ATTACH ? AS present', present)
    file.transaction(() => {
      takeRows(file, 'eta_submissions', 'invoice_id IN (SELECT id FROM sales_invoices)')
      takeRows(file, 'eta_audit_logs')
      keepNumbers(file)
    })
  } catch (error) {
    console.warn('[EInvoice] Not known what was filed since the backup:', (error as Error).message)
  }
}

function takeRows(file: Connection, table: string, condition = 'TRUE'): void {
  const columns = file.all<{ name: string }>('SELECT name FROM pragma_table_info(?)', table)
  const names = columns.map(({ name }) => name).join(', ')
  file.run(
    `INSERT OR REPLACE INTO main.${table} (${names}) SELECT ${names} FROM present.${table} latest
     WHERE company_id IN (SELECT id FROM main.companies) AND ${condition} AND NOT EXISTS (
       SELECT 1 FROM main.${table} known WHERE known.id = latest.id AND known.status = latest.status)
     ORDER BY created_at, rowid`,
  )
}

/** New invoices would get the numbers of those that the backup does not know, and the authority has already. */
function keepNumbers(file: Connection): void {
  const filed = file.all<{ company_id: string; number: string }>(
    `SELECT company_id, details ->> 'invoiceNumber' AS number FROM main.eta_audit_logs log
     WHERE action = 'SUBMIT_INVOICE' AND status = 'SUBMITTED' AND NOT EXISTS (
       SELECT 1 FROM main.sales_invoices invoice
       WHERE invoice.company_id = log.company_id AND invoice_number = details ->> 'invoiceNumber')`,
  )
  for (const [companyId, numbers] of Map.groupBy(filed, ({ company_id }) => company_id)) {
    const series = Map.groupBy(numbers, ({ number }) => number.replace(/\d+$/, ''))
    const last = [...series.values()].map((group) => highest(group.map(({ number }) => number)))
    keep(file, companyId, FORGOTTEN, JSON.stringify(last))
  }
}

const highest = (numbers: string[]): string | undefined =>
  numbers.sort((a, b) => a.length - b.length || (a < b ? -1 : 1)).at(-1)
