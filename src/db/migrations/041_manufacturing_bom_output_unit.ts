import { ensureColumns } from '../schema.ts'
import { withFailureLog } from './withFailureLog.ts'

export const v41 = withFailureLog({
  version: 41,
  name: '041_manufacturing_bom_output_unit',
  description: 'Output unit of bills of materials',
  up(connection) {
    ensureColumns(connection, 'boms', { output_unit: "TEXT DEFAULT 'kg'" })
    connection.run("UPDATE boms SET output_unit = 'kg' WHERE TRIM(COALESCE(output_unit, '')) = ''")
  },
})
