import { join } from 'node:path'
import { reportTime } from '../../../tests/bench.ts'
import { initDatabase } from '../bootstrap.ts'
import { db } from '../connections.ts'
import { appPaths } from '../paths.ts'

const { log, warn } = console

function timesOf(work: (round: number) => void): number[] {
  console.log = console.warn = () => {}
  const times = Array.from({ length: 5 }, (_, round) => {
    const start = performance.now()
    work(round)
    return performance.now() - start
  })
  Object.assign(console, { log, warn })
  return times
}

const newFiles = timesOf((round) => {
  db.switchPath(join(appPaths().home, `${round}.db`))
  initDatabase()
})
reportTime('an empty file reaches the current version', newFiles, 1500)

db.exec(`INSERT INTO companies (id) VALUES ('a');
  INSERT INTO fiscal_years (id, company_id, start_date, end_date) VALUES ('f', 'a', '2026-01-01', '2026-12-31');
  WITH RECURSIVE number (n) AS (VALUES (1) UNION ALL SELECT n + 1 FROM number WHERE n < 200000)
  INSERT INTO stock_moves (id, company_id, created_at) SELECT n, 'a', '2026-02-03 04:05:06' FROM number`)
initDatabase()
const starts = timesOf(() => {
  db.close()
  initDatabase()
})
reportTime('a warm start with 200,000 stock moves', starts, 150)
