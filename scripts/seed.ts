/** Restores the original permissions of the system roles. With --demo, also adds a demo company. */
// Makes a safety copy before migrations change the data.
import '../src/backup/safetyCopy.ts'
import { parseArgs } from 'node:util'
import { runDemoSeed } from '../src/db/demoSeed.ts'
import { runSystemSeed } from '../src/db/seed.ts'
import { ensureChart } from '../src/ledger/chart/template.ts'

/** Without "--" before it, npm takes the option for one of its own. If an option is mistyped, nothing is changed. */
function isDemoWanted(): boolean {
  const demo = { type: 'boolean', default: process.env.npm_config_demo === 'true' } as const
  try {
    return parseArgs({ options: { demo } }).values.demo
  } catch (error) {
    console.error(`${(error as Error).message}\nFor a demo company: npm run seed -- --demo`)
    process.exit(2)
  }
}

if (isDemoWanted()) ensureChart(runDemoSeed(true))
else runSystemSeed(true)
