/** Finds the record to which an audit row refers, with the name and status that it has now. */
import { ENTITIES, type EntityKind } from '../../core/audit/entities.ts'
import type { Values } from '../../core/audit/values.ts'
import { inPlatformFile, isCompanyHere } from '../access/accounts.ts'
import { type Db, db } from '../db/connections.ts'

/**
 * An SQL condition for the rows of a company and those without one. If the parameter is null, all rows match.
 */
export const ofCompany = (owner = 'company_id'): string => `COALESCE(${owner} = ?, TRUE)`

const columnsOf = ({ name, code, state }: EntityKind): string =>
  [...new Set(`${name} ${code} ${state}`.match(/\w+/g))].join(', ')

const QUERIES: ReadonlyMap<EntityKind, string> = new Map(
  ENTITIES.map((kind) => [
    kind,
    `SELECT ${columnsOf(kind)} FROM ${kind.table} WHERE id = ? AND ${ofCompany(kind.owner)}`,
  ]),
)

/**
 * Reads the name, the code and the status of a record. Records of other companies are not found, because the
 * audit log would show their names. An error gives undefined, because an audit row is useful without a name
 * too.
 */
export function readEntity(
  file: Pick<Db, 'get'>,
  kind: EntityKind,
  id: string,
  companyId?: string | null,
): Values | undefined {
  return tryQuery(() => file.get<Values>(QUERIES.get(kind) as string, id, companyId))
}

/**
 * Finds the record to which an audit row refers. The platform file is searched only for accounts without a
 * company, and for companies whose books are elsewhere. For other companies it may still contain deleted
 * records.
 */
export function findEntity(kind: EntityKind, id: string, companyId?: string | null): Values | undefined {
  const findIn = (file: Db) => readEntity(file, kind, id, companyId)
  return findIn(db) ?? (companyId && isCompanyHere(companyId) ? undefined : inPlatformFile(findIn))
}

export function tryQuery<T>(look: () => T): T | undefined {
  try {
    return look()
  } catch {
    return undefined
  }
}
