import { mapToIanaTimezone, nowUtc } from '../../core/dates.ts'
import type { Value } from '../db/connection.ts'
import type { Db } from '../db/connections.ts'
import { extractEntitySnapshot } from './snapshot.ts'

/** An act to be remembered. */
export interface AuditRecord {
  companyId?: string | null
  userId?: string | null
  userName?: string | null
  /** What was done, in upper snake case. */
  action: string
  /** The part of the business it was done in, in upper snake case. */
  module?: string | null
  entityType?: string | null
  entityId?: string | null
  /** Whoever knows both the name and the code of the record spares a look-up by giving them. */
  entityName?: string | null
  businessCode?: string | null
  oldValues?: unknown
  newValues?: unknown
  ipAddress?: string | null
  userAgent?: string | null
  /** The zone of the user's clock, by its IANA or its Windows name. */
  actorTimezone?: string | null
}

/** The columns that both logs have, and the members that fill them. */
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

/** An act as its members or as the columns tell it. */
export type AuditEntry = AuditRecord | (Partial<Facts> & Pick<Facts, 'action'>)

/** A member that is given counts, even an empty one. Only what is missing has a default. */
export function factsOf(entry: AuditEntry, defaults: Partial<Facts>): Facts {
  const given: Readonly<Record<string, unknown>> = { ...entry }
  const facts: Partial<Record<Column, unknown>> = {}
  for (const [column, member] of COLUMNS)
    facts[column] = (given[member] === undefined ? given[column] || defaults[column] : given[member]) || null
  return facts as Facts
}

export type LogRow = Readonly<Record<string, Value>> & { readonly id: string }

/** The facts as they are stored. Names are read from `file`, of the company's own records where it is known. */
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

/** Texts are stored as they are. */
export function asText(value: unknown): string | null {
  if (!value) return null
  return typeof value === 'string' ? value : JSON.stringify(value)
}

const REFERENCES: Readonly<Record<string, string>> = { company_id: 'companies', user_id: 'users' }

/** A company or a user whom the file does not know is left out: the row still says what was done. */
export function writeRow(file: Db, table: string, row: LogRow): void {
  const places = Object.keys(row).map((column) =>
    column in REFERENCES ? `(SELECT id FROM ${REFERENCES[column]} WHERE id = ?)` : '?',
  )
  file.run(`INSERT INTO ${table} (${Object.keys(row)}) VALUES (${places})`, ...Object.values(row))
}
