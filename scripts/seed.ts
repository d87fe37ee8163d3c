/** Gives the system roles back what they had in the beginning; with --demo, also adds a company to try things with. */
// Keeps what there was before migrations change it.
import '../src/backup/safetyCopy.ts'
import { runDemoSeed } from '../src/db/demoSeed.ts'
import { runSystemSeed } from '../src/db/seed.ts'
import { ensureChart } from '../src/ledger/chart/template.ts'

if (process.argv.includes('--demo')) ensureChart(runDemoSeed(true))
else runSystemSeed(true)
