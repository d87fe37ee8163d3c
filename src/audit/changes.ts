import { entityCode, entityName, kindForWriting } from '../../core/audit/entities.ts'
import { safeParse, type Values } from '../../core/audit/values.ts'
import { isSensitiveKey } from '../../core/audit/vocabulary.ts'
import { db } from '../db/connections.ts'
import type { Ctx } from '../http/context.ts'
import { auditBy } from './recorder.ts'
import type { AuditRecord } from './rows.ts'

interface Change extends Pick<AuditRecord, 'action' | 'module'> {
  entityType: string
  entityId: string
  /**
   * Reads values that belong to the record but are stored outside its row. Lists are recorded by their
   * elements.
   */
  readRelated?(): Values
}

/**
 * Runs `write`, and records the old and new values of all fields that it has changed in the record. Both
 * happen in one transaction.
 */
export function auditChange<T>(ctx: Ctx, { readRelated, ...change }: Change, write: () => T): T {
  const kind = kindForWriting(change.entityType)
  const read = (): Values => ({
    ...(kind && db.get(`SELECT * FROM ${kind.table} WHERE id = ?`, change.entityId)),
    ...readRelated?.(),
  })
  return db.transaction(() => {
    const before = read()
    const result = write()
    const after = read()
    const named = kind && {
      entityName: entityName(kind, after, kind.prefix),
      businessCode: entityCode(kind, after),
    }
    auditBy(ctx, { ...change, ...named, ...changesBetween(before, after) })
    return result
  })
}

/** Not recorded, because the audit row has its own time, and documents that change a balance have their own rows. */
const UNRECORDED_FIELDS: ReadonlySet<string> = new Set(['updated_at', 'balance'])

/** The fields in which two states of a record differ. Secrets are left out. */
export function changesBetween(before: Values, after: Values): Pick<AuditRecord, 'oldValues' | 'newValues'> {
  const changes = Object.keys({ ...before, ...after })
    .filter((key) => !UNRECORDED_FIELDS.has(key) && !isSensitiveKey(key) && !/hash/i.test(key))
    .map((key) => [key, ...difference(before[key], after[key])] as const)
    .filter(([, old, now]) => JSON.stringify(old) !== JSON.stringify(now))
  if (changes.length === 0) return {}
  return {
    oldValues: Object.fromEntries(changes.map(([key, old]) => [key, old])),
    newValues: Object.fromEntries(changes.map(([key, , now]) => [key, now])),
  }
}

/** Of longer lists, only added and removed elements are recorded. */
const MAX_FULL_LIST = 10

function difference(before: unknown, after: unknown): [old: unknown, now: unknown] {
  const old = safeParse(before)
  const now = safeParse(after)
  if (!Array.isArray(old) || !Array.isArray(now)) return [orNull(before), orNull(after)]
  const changedElements = (list: unknown[], other: unknown[]) => {
    if (Math.max(list.length, other.length) <= MAX_FULL_LIST) return list
    const otherElements = new Set(other)
    return ['…', ...list.filter((one) => !otherElements.has(one))]
  }
  return [changedElements(old, now).join('، '), changedElements(now, old).join('، ')]
}

/** An empty text counts as missing. */
const orNull = (value: unknown): unknown => (value === '' || value === undefined ? null : value)
