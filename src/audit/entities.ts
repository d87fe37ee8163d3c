import { ENTITIES, type EntityKind } from '../../core/audit/entities.ts'
import type { Values } from '../../core/audit/values.ts'
import { hasBooksHere, inPlatformFile } from '../access/accounts.ts'
import { type Db, db } from '../db/connections.ts'

/** Rows of a company, and those of nobody in particular. Where no company is known, any row counts. */
export const ofCompany = (owner = 'company_id'): string => `COALESCE(${owner} = ?, TRUE)`

const columnsOf = ({ name, code, state }: EntityKind): string =>
  [...new Set(`${name} ${code} ${state}`.match(/\w+/g))].join(', ')

const READ: ReadonlyMap<EntityKind, string> = new Map(
  ENTITIES.map((kind) => [
    kind,
    `SELECT ${columnsOf(kind)} FROM ${kind.table} WHERE id = ? AND ${ofCompany(kind.owner)}`,
  ]),
)

/**
 * What names a record and tells its state. A record that another company owns is none: the audit trail would show
 * its name. Nothing is raised, since no row is worth less for want of a name.
 */
export function readEntity(
  file: Pick<Db, 'get'>,
  kind: EntityKind,
  id: string,
  companyId?: string | null,
): Values | undefined {
  return attempt(() => file.get<Values>(READ.get(kind) as string, id, companyId))
}

/**
 * The record that a row speaks of. Accounts without a company, and companies with their books elsewhere, may be in the
 * platform's file alone. Of others it may remember what has been deleted since.
 */
export function findEntity(kind: EntityKind, id: string, companyId?: string | null): Values | undefined {
  const look = (file: Db) => readEntity(file, kind, id, companyId)
  return look(db) ?? (companyId && hasBooksHere(companyId) ? undefined : inPlatformFile(look))
}

/** What a look-up finds; nothing, if it fails. */
export function attempt<T>(look: () => T): T | undefined {
  try {
    return look()
  } catch {
    return undefined
  }
}
