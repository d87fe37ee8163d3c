import { entityCode, entityName, kindWritten } from '../../core/audit/entities.ts'
import { safeParse, type Values } from '../../core/audit/values.ts'
import { isSensitiveKey } from '../../core/audit/vocabulary.ts'
import { db } from '../db/connections.ts'
import type { Ctx } from '../http/context.ts'
import { auditBy } from './recorder.ts'
import type { AuditRecord } from './rows.ts'

/** A change of a record, as the audit trail names it. */
interface Change extends Pick<AuditRecord, 'action' | 'module'> {
  entityType: string
  entityId: string
  /** What belongs to the record and does not stand in its own row. Lists are told by their members. */
  beside?(): Values
}

/**
 * Lets `write` change a record, in one transaction with the row that keeps which of its fields have changed, as they were
 * and as they are. The service need not say which.
 */
export function auditChange<T>(ctx: Ctx, { beside, ...change }: Change, write: () => T): T {
  const kind = kindWritten(change.entityType)
  const read = (): Values => ({
    ...(kind && db.get(`SELECT * FROM ${kind.table} WHERE id = ?`, change.entityId)),
    ...beside?.(),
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

/** When something was changed, the row tells itself, and what has moved a balance has rows of its own. */
const UNTOLD: ReadonlySet<string> = new Set(['updated_at', 'balance'])

/** The fields in which two states of a record differ. No secret is ever among them. */
export function changesBetween(before: Values, after: Values): Pick<AuditRecord, 'oldValues' | 'newValues'> {
  const changes = Object.keys({ ...before, ...after })
    .filter((key) => !UNTOLD.has(key) && !isSensitiveKey(key) && !/hash/i.test(key))
    .map((key) => [key, ...difference(before[key], after[key])] as const)
    .filter(([, old, now]) => JSON.stringify(old) !== JSON.stringify(now))
  if (changes.length === 0) return {}
  return {
    oldValues: Object.fromEntries(changes.map(([key, old]) => [key, old])),
    newValues: Object.fromEntries(changes.map(([key, , now]) => [key, now])),
  }
}

/** Beyond so many members, only those of a list are told that have left or joined it. */
const SHORT_LIST = 10

function difference(before: unknown, after: unknown): [old: unknown, now: unknown] {
  const [old, now] = [safeParse(before), safeParse(after)]
  if (!Array.isArray(old) || !Array.isArray(now)) return [orNothing(before), orNothing(after)]
  const told = (list: unknown[], other: unknown[]) => {
    if (Math.max(list.length, other.length) <= SHORT_LIST) return list
    const others = new Set(other)
    return ['…', ...list.filter((one) => !others.has(one))]
  }
  return [told(old, now).join('، '), told(now, old).join('، ')]
}

/** An empty text says no more than no text at all. */
const orNothing = (value: unknown): unknown => (value === '' || value === undefined ? null : value)
