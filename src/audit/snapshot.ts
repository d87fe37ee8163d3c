import { entityCode, entityName, kindForWriting } from '../../core/audit/entities.ts'
import { fieldsOf, firstOf } from '../../core/audit/values.ts'
import type { Db } from '../db/connections.ts'
import { readEntity } from './entities.ts'

export interface EntitySnapshot {
  entityName: string | null
  businessCode: string | null
}

/** Fields of recorded values that contain the name or the code of the record, the most specific first. */
const NAMES = `name title displayName display_name companyName company_name narration userName user_name
  description`.split(/\s+/)
const CODES =
  `code business_code sku barcode voucherNumber invoice_number invoiceNumber return_number return_code
  entry_number entryNumber order_number bom_number doc_number period_number`.split(/\s+/)

/**
 * Finds the current name and code of a record, so that its audit rows still show them after it is renamed or
 * deleted. They come from the recorded values, or else from the record itself, unless it belongs to another
 * company.
 */
export function extractEntitySnapshot(
  entityType: unknown,
  entityId: unknown,
  oldValues: unknown,
  newValues: unknown,
  file?: Pick<Db, 'get'> | null,
  companyId?: string | null,
): EntitySnapshot {
  const recorded = [fieldsOf(newValues) ?? {}, fieldsOf(oldValues) ?? {}]
  let name = firstOf(NAMES, ...recorded)
  let code = firstOf(CODES, ...recorded)
  const kind = name === undefined || code === undefined ? kindForWriting(entityType) : undefined
  if (file && kind && entityId && entityId !== '-') {
    const record = readEntity(file, kind, String(entityId), companyId) ?? {}
    name ??= entityName(kind, record, kind.prefix)
    code ??= entityCode(kind, record)
  }
  return { entityName: name ?? null, businessCode: code ?? null }
}
