import { fillYear } from '../../tests/busyYear.ts'
import { COMPANY, ctxOf } from '../../tests/harness.ts'
import { db } from '../db/connections.ts'
import { getDashboardMetrics } from './dashboard.ts'
import { fiscalFigures } from './figures.ts'
fillYear()
const ctx = ctxOf()
for (let k = 0; k < 4; k++) {
  let t = performance.now()
  const p = getDashboardMetrics(COMPANY, ctx)
  console.log('whole', performance.now() - t)
  if (k == 0) console.log(JSON.stringify(p, null, 1).slice(0, 3000))
  const f = fiscalFigures(COMPANY)
  for (const [name, fn] of Object.entries(f)) {
    if (typeof fn !== 'function' || name === 'count') continue
    t = performance.now()
    ;(fn as () => unknown)()
    const d = performance.now() - t
    if (d > 1 && k === 3) console.log(name, d.toFixed(1))
  }
}
