import { plainCode } from '../../core/audit/dictionary.ts'
import { type EntityKind, entityCode, entityName, kindForDisplay } from '../../core/audit/entities.ts'
import {
  type EntityState,
  type EntityStatus,
  stateOf,
  statusAfterDeletion,
} from '../../core/audit/statuses.ts'
import { fieldsOf, firstOf, type Values } from '../../core/audit/values.ts'
import { db } from '../db/connections.ts'
import { findEntity, ofCompany, tryQuery } from './entities.ts'

/** The name, the code and the status of the record in an audit row. */
export interface AuditEntityInfo extends EntityState {
  business_code: string
  resolved_entity_name: string
}

/** Column values that mean another status than active. */
const STATUS_BY_VALUE: Readonly<Record<string, EntityStatus>> = {
  0: 'INACTIVE',
  INACTIVE: 'INACTIVE',
  DISABLED: 'INACTIVE',
  DRAFT: 'INACTIVE',
  SUSPENDED: 'INACTIVE',
  PENDING: 'INACTIVE',
  CLOSED: 'CLOSED',
  DELETED: 'DELETED',
  VOID: 'DELETED',
  CANCELLED: 'DELETED',
  CANCELED: 'DELETED',
}

/** Actions that only an existing record can have, even if it cannot be found. */
const REQUIRES_RECORD = /CREATE|ADD|UPDATE|EDIT|GENERATE|POST|SYNC|ISSUE|RECEIPT|RELEASE/

const SYSTEM_ACTION = /LOGIN|LOGOUT|AUTH|SESSION|PASSWORD|BACKUP|RESTORE|EXPORT|WIZARD/
const SYSTEM_MODULE = /^(AUTH|SECURITY)$/
const SYSTEM_TYPE = /^(system|platform|session|auth|backup|security|companysettings|permissioncheck)$/
const NO_RECORD = /^(|-|SYSTEM|0)$/

/** Fields of recorded values that contain the name or the code of the record, the most specific first. */
const NAMES = 'name title companyName company_name narration userName user_name'.split(' ')
const CODES =
  `code sku barcode voucherNumber invoice_number invoiceNumber return_number return_code entry_number
  entryNumber bom_number order_number doc_number document_number`.split(/\s+/)

/** What an audit row says about its record. */
interface Subject {
  companyId: string | null
  type: string
  id: string
  action: string
  module: string
  recorded: Values[]
}

interface Naming {
  name?: string
  code?: string
}

/**
 * Finds the name and the status of the record in an audit row. The name comes from the row, the record, the
 * recorded values or the oldest row about the record, in this order. With a `companyId`, data of other
 * companies is not read.
 */
export function resolveAuditEntityInfo(
  entry: Values | null | undefined,
  companyId?: string | null,
): AuditEntityInfo {
  if (!entry) return infoOf('UNKNOWN', {})
  const subject = subjectOf(entry, companyId)
  const recordedNames = {
    name: firstOf('entity_name entityName resolved_entity_name resolvedEntityName', entry),
    code: firstOf('business_code businessCode', entry),
  }
  const recorded = () => namingIn(...subject.recorded)
  if (hasNoRecord(subject)) {
    const named = firstNamed(recordedNames, recorded, () => checkedPermission(subject))
    return infoOf('ACTIVE', named)
  }
  // A deleted record need not be searched for.
  const kind = statusAfterDeletion(subject.action) ? undefined : kindForDisplay(subject.type)
  const record = kind && findEntity(kind, subject.id, subject.companyId)
  const inRecord = () => (record ? { name: entityName(kind, record), code: entityCode(kind, record) } : {})
  const named = firstNamed(recordedNames, inRecord, recorded, () => oldestNaming(subject))
  return infoOf(statusOf(subject, kind, record), named)
}

function subjectOf(entry: Values, companyId?: string | null): Subject {
  const text = (names: string) => firstOf(names, entry) ?? ''
  const recorded = [
    entry.new_values ?? entry.newValues,
    entry.old_values ?? entry.oldValues,
    entry.details ?? entry.metadata,
  ]
  return {
    companyId: companyId || text('company_id companyId') || null,
    type: text('entity_type entityType'),
    id: text('entity_id entityId'),
    action: text('action').toUpperCase(),
    module: text('module module_label').toUpperCase(),
    recorded: recorded.map((values) => fieldsOf(values) ?? {}),
  }
}

const hasNoRecord = ({ action, module, type, id }: Subject): boolean =>
  SYSTEM_ACTION.test(action) ||
  SYSTEM_MODULE.test(module) ||
  SYSTEM_TYPE.test(plainCode(type)) ||
  NO_RECORD.test(id)

/** A refused access is recorded with the required permission in place of a record id. */
const checkedPermission = ({ type, id }: Subject): Naming =>
  plainCode(type) === 'permissioncheck' ? { name: id } : {}

/**
 * After a deletion the action gives the status. Otherwise it comes from the record or, if that is gone, from
 * the other audit rows about it.
 */
function statusOf(subject: Subject, kind?: EntityKind, record?: Values): EntityStatus {
  const end = statusAfterDeletion(subject.action)
  if (end) return end
  if (!kind) return 'ACTIVE'
  if (!record) return statusFromHistory(subject)
  const [column = ''] = kind.state.split(' ')
  return record.is_closed ? 'CLOSED' : (STATUS_BY_VALUE[String(record[column])] ?? 'ACTIVE')
}

/** All audit rows about the same record. */
const SAME_RECORD = `FROM audit_logs WHERE entity_type = ? AND entity_id = ? AND ${ofCompany()}`

function statusFromHistory({ type, id, companyId, action }: Subject): EntityStatus {
  const proof = tryQuery(() =>
    db.get<{ purged: 0 | 1 | null; deleted: 0 | 1 | null }>(
      `SELECT MAX(action LIKE '%PERMANENT%' OR action LIKE '%PURGE%') AS purged,
         MAX(action LIKE '%DELETE%' OR action LIKE '%REMOVE%' OR action LIKE '%CANCEL%' OR action LIKE '%VOID%')
           AS deleted
       ${SAME_RECORD}`,
      type,
      id,
      companyId,
    ),
  )
  if (proof?.purged) return 'HARD_DELETED'
  if (proof?.deleted) return 'DELETED'
  return REQUIRES_RECORD.test(action) ? 'ACTIVE' : 'UNKNOWN'
}

function oldestNaming({ type, id, companyId }: Subject): Naming {
  const row = tryQuery(() =>
    db.get<Values>(
      `SELECT entity_name, business_code, new_values, old_values ${SAME_RECORD}
         AND COALESCE(entity_name, business_code, new_values, old_values) IS NOT NULL
       ORDER BY created_at LIMIT 1`,
      type,
      id,
      companyId,
    ),
  )
  if (!row) return {}
  const recorded = namingIn(fieldsOf(row.new_values) ?? fieldsOf(row.old_values) ?? {})
  return {
    name: firstOf('entity_name', row) ?? recorded.name,
    code: firstOf('business_code', row) ?? recorded.code,
  }
}

const namingIn = (...recorded: Values[]): Naming => ({
  name: firstOf(NAMES, ...recorded),
  code: firstOf(CODES, ...recorded),
})

/** Reads the sources in order, until both the name and the code are known. */
function firstNamed(own: Naming, ...sources: (() => Naming)[]): Naming {
  const found = { ...own }
  for (const source of sources) {
    if (found.name && found.code) break
    const { name, code } = source()
    found.name ||= name
    found.code ||= code
  }
  return found
}

const infoOf = (status: EntityStatus, { name = '', code = '' }: Naming): AuditEntityInfo => ({
  business_code: code,
  resolved_entity_name: name,
  ...stateOf(status),
})
