import assert from 'node:assert/strict'
import { globSync, readFileSync } from 'node:fs'
import { it } from 'node:test'
import { fileURLToPath } from 'node:url'

const src = fileURLToPath(new URL('..', import.meta.url))

/** Matches updates of products, by `updateRow` or SQL, and all writes to `product_costs`. */
const UPDATES =
  /(?:updateRow|putRow)\(\s*'products',[^)]*\)|UPDATE products\b[^`'"]*|(?:INTO|UPDATE) product_costs\b[^`'"]*/g

/** Whether an update lists its columns and leaves out the cost. */
const leavesCostUnchanged = (update: string): boolean =>
  !/\bcost_price\b/.test(update) && (update.startsWith('UPDATE') || /\{(?!\s*\.\.\.)[^}]*\}/.test(update))

it('only cost.ts changes the cost of products', () => {
  const writers = globSync('**/*.ts', { cwd: src })
    .map((file) => file.replaceAll('\\', '/'))
    .filter((file) => !/migrations|\.(test|bench|fixture)\.ts$/.test(file))
    .filter((file) => !(readFileSync(src + file, 'utf8').match(UPDATES) ?? []).every(leavesCostUnchanged))
  // `olderVersions.ts` repeats changes made by an earlier version. `maintenance.ts` removes the cost from the data of
  // the form before it writes the rest.
  assert.deepEqual(writers.sort(), ['db/olderVersions.ts', 'stock/cost.ts', 'stock/products/maintenance.ts'])
})
