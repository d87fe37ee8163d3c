import { db } from '../db/connections.ts'
import { and, inList } from '../db/sql.ts'

type Settings<Key extends string = string> = Record<Key, string | null>

/** Reads one setting of a company, several or all. A missing one is null. */
function read(companyId: string): Settings
function read(companyId: string, key: string): string | null
function read<Key extends string>(companyId: string, keys: readonly Key[]): Settings<Key>
function read(companyId: string, keys?: string | readonly string[]): string | null | Settings {
  if (typeof keys === 'string') return readOne(companyId, keys)
  const { sql, params } = and(keys && inList('setting_key', keys))
  const rows = db.cachedInTransaction(`settings ${keys} of ${companyId}`, () =>
    db.all<{ setting_key: string; setting_value: string | null }>(
      `SELECT setting_key, setting_value FROM company_settings WHERE company_id = ? AND ${sql}`,
      companyId,
      ...params,
    ),
  )
  const unset = (keys ?? []).map((key): [string, null] => [key, null])
  return Object.fromEntries([...unset, ...rows.map((row) => [row.setting_key, row.setting_value])])
}

const readOne = (companyId: string, key: string): string | null =>
  db.cachedInTransaction(`setting ${key} of ${companyId}`, () =>
    db.get<{ setting_value: string | null }>(
      'SELECT setting_value FROM company_settings WHERE company_id = ? AND setting_key = ?',
      companyId,
      key,
    ),
  )?.setting_value ?? null

/** Inserts or changes a setting. An existing one stays in its group. */
function write(companyId: string, key: string, value: string | null, group: string): void {
  db.run(
    `INSERT INTO company_settings (id, company_id, setting_key, setting_value, setting_group)
     VALUES (?, ?, ?, ?, ?)
     ON CONFLICT (company_id, setting_key)
     DO UPDATE SET setting_value = excluded.setting_value, updated_at = datetime('now')`,
    `${companyId}_${key}`,
    companyId,
    key,
    value,
    group,
  )
}

function remove(companyId: string, key: string): void {
  db.run('DELETE FROM company_settings WHERE company_id = ? AND setting_key = ?', companyId, key)
}

/** The settings of each company, stored as texts by name. */
export const settings = { read, write, remove }
