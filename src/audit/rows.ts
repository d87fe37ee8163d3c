/** Builds and stores the rows of the audit logs, both of companies and of the back office. */
import { mapToIanaTimezone, nowUtc } from '../../core/dates.ts'
import type { SqlValue } from '../db/connection.ts'
import type { Db } from '../db/connections.ts'
import { extractEntitySnapshot } from './snapshot.ts'

export interface AuditRecord {
  companyId?: string | null
  userId?: string | null
  userName?: string | null
  /** In upper snake case. */
  action: string
  /** The area of the application, in upper snake case. */
  module?: string | null
  entityType?: string | null
  entityId?: string | null
  /** If the caller gives both the name and the code of the record, no query is needed for them. */
  entityName?: string | null
  businessCode?: string | null
  oldValues?: unknown
  newValues?: unknown
  ipAddress?: string | null
  userAgent?: string | null
  /** The IANA or Windows name of the user's time zone. */
  actorTimezone?: string | null
}

/** The columns that both logs have, with the members that fill them. */
const MEMBERS = {
  company_id: 'companyId',
  user_id: 'userId',
  user_name: 'userName',
  action: 'action',
  module: 'module',
  entity_type: 'entityType',
  entity_id: 'entityId',
  entity_name: 'entityName',
  business_code: 'businessCode',
  old_values: 'oldValues',
  new_values: 'newValues',
  ip_address: 'ipAddress',
  user_agent: 'userAgent',
  actor_timezone: 'actorTimezone',
} as const

type Column = keyof typeof MEMBERS
const COLUMNS = Object.entries(MEMBERS) as [Column, keyof AuditRecord][]
export type Facts = { [Name in Column]: AuditRecord[(typeof MEMBERS)[Name]] }

/** An action, given by member names or by column names. */
export type AuditEntry = AuditRecord | (Partial<Facts> & Pick<Facts, 'action'>)

/** A default replaces only a missing member, not an empty one. */
export function factsOf(entry: AuditEntry, defaults: Partial<Facts>): Facts {
  const given: Readonly<Record<string, unknown>> = { ...entry }
  const facts: Partial<Record<Column, unknown>> = {}
  for (const [column, member] of COLUMNS)
    facts[column] = (given[member] === undefined ? given[column] || defaults[column] : given[member]) || null
  return facts as Facts
}

export type LogRow = Readonly<Record<string, SqlValue>> & { readonly id: string }

/**
 * The row to store. The name of the record is read from `file`, and with a `companyId` only from that
 * company's records.
 */
export function rowOf(id: string, facts: Facts, file: Db, companyId?: string | null): LogRow {
  const { entity_type, entity_id, entity_name, business_code, old_values, new_values, actor_timezone } = facts
  const isNamed = entity_name && business_code
  const snapshot = isNamed
    ? undefined
    : extractEntitySnapshot(entity_type, entity_id, old_values, new_values, file, companyId)
  return {
    ...facts,
    id,
    entity_name: entity_name ?? snapshot?.entityName,
    business_code: business_code ?? snapshot?.businessCode,
    old_values: asText(old_values),
    new_values: asText(new_values),
    actor_timezone: mapToIanaTimezone(actor_timezone) ?? actor_timezone,
    created_at: nowUtc(),
  }
}

/** Texts are stored unchanged, other values as JSON. */
export function asText(value: unknown): string | null {
  if (!value) return null
  return typeof value === 'string' ? value : JSON.stringify(value)
}

const REFERENCES: Readonly<Record<string, string>> = { company_id: 'companies', user_id: 'users' }

/** A company or user that the file does not contain is stored as null. */
export function writeRow(file: Db, table: string, row: LogRow): void {
  const placeholders = Object.keys(row).map((column) =>
    column in REFERENCES ? `(SELECT id FROM ${REFERENCES[column]} WHERE id = ?)` : '?',
  )
  file.run(`INSERT INTO ${table} (${Object.keys(row)}) VALUES (${placeholders})`, ...Object.values(row))
}
