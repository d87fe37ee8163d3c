/**
 * Runs test files side by side. Those that take longest come first, or one of them would end alone: the files of the whole
 * system, then whichever has most to say.
 */
import { globSync, statSync } from 'node:fs'
import { run } from 'node:test'
import { spec } from 'node:test/reporters'

const asked = process.argv.slice(2)
const found = globSync(asked).sort()
if (found.length === 0) throw new Error(`There are no tests in ${asked.join(', ')}.`)
const { long = [], short = [] } = Object.groupBy(found, (file) =>
  file.startsWith('tests') ? 'long' : 'short',
)
const sizeOf = (file: string) => statSync(file).size
short.sort((a, b) => sizeOf(b) - sizeOf(a))

// The limit is for what hangs. A slow machine that is busy takes minutes where another one takes seconds.
run({ files: [...long, ...short], concurrency: true, timeout: 600_000 })
  .on('test:fail', () => {
    process.exitCode = 1
  })
  .compose(spec)
  .pipe(process.stdout)
