/*
 * Turns audit rows into the texts that users see. `vocabulary.ts` translates single codes, `wording.ts`
 * formats recorded values, `entities.ts` names the records that ids refer to, and `sentences.ts` describes a
 * whole row.
 */
import { formatAuditDescription, isFailure } from './sentences.ts'
import { type EntityState, type EntityStatus, stateOf, statusAfterDeletion } from './statuses.ts'
import { fieldsOf, firstOf, type Values } from './values.ts'
import { translateAction, translateEntity, translateModule, translateRole } from './vocabulary.ts'
import { type AuditFieldChange, getChangesBreakdown, type Reader } from './wording.ts'

/** The texts that users see for an audit row. */
export interface AuditWords {
  is_failed: boolean
  result_badge_label: string
  module_label: string
  entity_label: string
  action_label: string
  /** The whole row as one sentence. */
  summary_ar: string
  breakdown: AuditFieldChange[]
}

/** Describes an audit row whose record name is already known. */
export function describeRow(row: Values, reader?: Reader): AuditWords {
  const action = firstOf('action', row)
  const type = firstOf('entity_type', row)
  const isFailed = Boolean(row.is_error) || isFailure(action)
  return {
    is_failed: isFailed,
    result_badge_label: isFailed ? 'فشلت' : 'ناجحة',
    module_label: translateModule(firstOf('module', row)),
    entity_label: translateEntity(type),
    action_label: translateAction(action, type),
    summary_ar: formatAuditDescription(row),
    breakdown: getChangesBreakdown(row.old_values, row.new_values, { ...reader, recordType: type }),
  }
}

export type AuditEntryInWords = Values &
  AuditWords &
  EntityState & {
    business_code: string
    resolved_entity_name: string
    company_name: string
    user_role_label: string
  }

/**
 * Like `describeRow`, for callers without access to the database: name, code and status of the record are taken
 * from the row itself.
 */
export function localizeAuditEntry(entry: Values | null | undefined): AuditEntryInWords | null {
  if (!entry) return null
  const recorded = [entry.new_values ?? entry.newValues, entry.old_values ?? entry.oldValues].map(
    (values) => fieldsOf(values) ?? {},
  )
  const find = (own: string, inValues: string) => firstOf(own, entry) ?? firstOf(inValues, ...recorded) ?? ''
  const row = {
    ...entry,
    ...stateOf(statusIn(entry)),
    resolved_entity_name: find('entity_name entityName resolved_entity_name', 'name title'),
    business_code: find('business_code businessCode', 'code sku invoice_number'),
  }
  return {
    ...row,
    company_name: firstOf('company_name', entry) ?? 'الشركة الحالية',
    user_role_label:
      firstOf('user_role_label', entry) ?? translateRole(firstOf('user_role role', entry) ?? 'admin'),
    ...describeRow(row),
  }
}

const statusIn = (entry: Values): EntityStatus =>
  (firstOf('entity_status', entry) as EntityStatus | undefined) ??
  statusAfterDeletion(firstOf('action', entry) ?? '') ??
  (entry.is_deleted ? 'DELETED' : 'ACTIVE')
