import assert from 'node:assert/strict'
import { globSync, readFileSync } from 'node:fs'
import { it } from 'node:test'
import { fileURLToPath } from 'node:url'

const src = fileURLToPath(new URL('..', import.meta.url))

/** Updates of products, by a row or by a statement, and whatever is written to the costs of a year. */
const UPDATES =
  /(?:updateRow|putRow)\(\s*'products',[^)]*\)|UPDATE products\b[^`'"]*|(?:INTO|UPDATE) product_costs\b[^`'"]*/g

/** Whether an update names its columns, and the cost is not among them. */
const sparesCost = (update: string): boolean =>
  !/\bcost_price\b/.test(update) && (update.startsWith('UPDATE') || /\{(?!\s*\.\.\.)[^}]*\}/.test(update))

it('nobody else changes what a product costs', () => {
  const writers = globSync('**/*.ts', { cwd: src })
    .map((file) => file.replaceAll('\\', '/'))
    .filter((file) => !/migrations|\.(test|bench|fixture)\.ts$/.test(file))
    .filter((file) => !(readFileSync(src + file, 'utf8').match(UPDATES) ?? []).every(sparesCost))
  // A start takes over what an earlier version has changed. An edit takes the cost out of what the form says before it writes
  // the rest.
  assert.deepEqual(writers.sort(), ['db/olderWork.ts', 'stock/cost.ts', 'stock/products/maintenance.ts'])
})
