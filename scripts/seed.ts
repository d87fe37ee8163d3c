/** Restores the original permissions of the system roles. With --demo, also adds a demo company. */
// Makes a safety copy before migrations change the data.
import '../src/backup/safetyCopy.ts'
import { runDemoSeed } from '../src/db/demoSeed.ts'
import { runSystemSeed } from '../src/db/seed.ts'
import { ensureChart } from '../src/ledger/chart/template.ts'

if (process.argv.includes('--demo')) ensureChart(runDemoSeed(true))
else runSystemSeed(true)
