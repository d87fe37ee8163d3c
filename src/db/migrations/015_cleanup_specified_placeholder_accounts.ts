/*
 * Blocks a fixed list of example codes in each company, then deletes the accounts that carry them
 * if they are unused.
 */
import { inList } from '../sql.ts'
import { blockCodes, type ChartAccount, companyIds, deleteUnused } from './chart.ts'
import type { Migration } from './registry.ts'

/** Example accounts from early charts. */
const PLACEHOLDERS = [
  '121007',
  '1220001',
  '1220002',
  '1220003',
  '1220011',
  '1220012',
  '123000',
  '123001',
  '123002',
  '123004',
  '2310001',
  '2310002',
  '2310011',
  '2310012',
  '2330010',
  '2330011',
  '2330012',
  '235000',
  '235001',
  '235002',
  '235003',
]

export const v15: Migration = {
  version: 15,
  name: '015_cleanup_specified_placeholder_accounts',
  description: 'Deletes unused example accounts and blocks their codes',
  up(connection) {
    // Codes are blocked even in companies that have no such account.
    for (const companyId of companyIds(connection)) blockCodes(connection, companyId, ...PLACEHOLDERS)

    // One query covers all companies; each account found is then judged on its own.
    const { sql, params } = inList('code', PLACEHOLDERS)
    const accounts = connection.all<ChartAccount>(`SELECT * FROM accounts WHERE ${sql}`, ...params)
    for (const account of accounts) deleteUnused(connection, account)
  },
}
