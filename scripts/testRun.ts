/**
 * Runs test files side by side. Those that take longest come first, or one of them would end alone: the files of the whole
 * system, then whichever has most to say.
 */
import { globSync, statSync } from 'node:fs'
import { pipeline } from 'node:stream/promises'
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

/** Gives the files in which something has failed. */
async function runTests(files: readonly string[]): Promise<string[]> {
  const failed = new Set<string>()
  // The limit is for what hangs. A slow machine that is busy takes minutes where another one takes seconds.
  const running = run({ files, concurrency: true, timeout: 1_800_000 })
  running.on('test:fail', ({ file = '' }) => failed.add(file))
  await pipeline(running.compose(spec), process.stdout, { end: false })
  return [...failed]
}

/** A single page among hundreds may have had no time for its answer. A fault shows again, and alone. */
const WORTH_ANOTHER_TRY = 2

let failed = await runTests([...long, ...short])
if (process.env.CI && failed.length > 0 && failed.length <= WORTH_ANOTHER_TRY && failed.every(Boolean)) {
  console.log(`\nFailed beside all others, and tried once more: ${failed.join(', ')}\n`)
  failed = await runTests(failed)
}
process.exitCode = failed.length > 0 ? 1 : 0
