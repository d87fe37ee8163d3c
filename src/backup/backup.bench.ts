import { statSync } from 'node:fs'
import { join } from 'node:path'
import { reportTime } from '../../tests/bench.ts'
import { COMPANY } from '../../tests/company.ts'
import { db } from '../db/connections.ts'
import { appPaths } from '../db/paths.ts'
import { createBackup } from './create.ts'
import { restoreBackup } from './restore.ts'
import { validateBackupFile } from './validate.ts'

const MB = 1024 ** 2
/** The time grows with the number of rows, the memory does not. */
const ROWS = 100_000

db.run(
  `WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ${ROWS})
   INSERT INTO audit_logs (id, company_id, action, module, entity_type, new_values)
   SELECT 'row_' || i, ?, 'X', 'X', 'X', i || HEX(ZEROBLOB(500)) FROM n`,
  COMPANY,
)
db.checkpointWal()
const size = Math.round(statSync(db.getActivePath()).size / MB)
const file = join(appPaths().home, 'backup.qvlt')
const works = {
  packed: () => createBackup(file),
  checked: () => validateBackupFile(file),
  restored: () => restoreBackup(file),
}
for (const [done, work] of Object.entries(works)) {
  const start = performance.now()
  work()
  reportTime(`a database of ${size} MB is ${done}`, [performance.now() - start], size * 30)
}
console.log(`  with ${Math.round(process.resourceUsage().maxRSS / 1024)} MB of memory at most`)
