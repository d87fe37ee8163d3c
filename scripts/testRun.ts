/**
 * Runs test files side by side, those that take longest first, so that no long file runs alone at the end: tests of pages in
 * the whole system, other tests of pages, other tests of the whole system, and the rest. Within a group the largest file comes
 * first.
 */
import { globSync, statSync } from 'node:fs'
import { run } from 'node:test'
import { spec } from 'node:test/reporters'

const asked = process.argv.slice(2)
const found = globSync(asked)
if (found.length === 0) throw new Error(`There are no tests in ${asked.join(', ')}.`)
const sizeOf = (file: string) => statSync(file).size
const groupOf = (file: string) => (file.includes('.browser.') ? 2 : 0) + (file.startsWith('tests') ? 1 : 0)
const files = found.toSorted((a, b) => groupOf(b) - groupOf(a) || sizeOf(b) - sizeOf(a))

// The limit is for what hangs. A slow machine that is busy takes minutes where another one takes seconds.
run({ files, concurrency: true, timeout: 600_000 })
  .on('test:fail', () => {
    process.exitCode = 1
  })
  .compose(spec)
  .pipe(process.stdout)
