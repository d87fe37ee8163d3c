import { ensureColumns } from '../schema.ts'
import type { Migration } from './registry.ts'

export const v182: Migration = {
  version: 182,
  name: '182_entries_that_repeat_a_year',
  description: 'Marks entries for goods left from an earlier year, which only their notes told until now',
  up(connection) {
    ensureColumns(connection, 'journal_entries', { repeats_earlier_year: 'INTEGER' })
    connection.run(
      `UPDATE journal_entries SET repeats_earlier_year = notes = 'بضاعة باقية من السنة السابقة'
       WHERE reference_type = 'WAREHOUSE_DOCUMENT'
         AND notes IN ('بضاعة باقية من السنة السابقة', 'بضاعة لم تكن باقية من السنة السابقة')`,
    )
  },
}
