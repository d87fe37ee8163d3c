/**
 * Runs test files in parallel, the longest ones first, so that none of them runs alone at the end: page tests of the whole
 * system, other page tests, other tests of the whole system, and the rest. Within a group, the largest file comes first.
 */
import { globSync, statSync } from 'node:fs'
import { flushCompileCache } from 'node:module'
import { availableParallelism } from 'node:os'
import { resolve } from 'node:path'
import { run } from 'node:test'
import { spec } from 'node:test/reporters'
import { pathToFileURL } from 'node:url'

const asked = process.argv.slice(2)
const found = globSync(asked)
if (found.length === 0) throw new Error(`There are no tests in ${asked.join(', ')}.`)
const sizeOf = (file: string) => statSync(file).size
const groupOf = (file: string) => (file.includes('.browser.') ? 2 : 0) + (file.startsWith('tests') ? 1 : 0)
const files = found.toSorted((a, b) => groupOf(b) - groupOf(a) || sizeOf(b) - sizeOf(a))

// Compiles all modules into the cache. Otherwise each test file would load the compiler when it runs for the first time.
// The last import fails, so no test runs here.
const imports = [...files.map((file) => pathToFileURL(resolve(file)).href), 'node:missing']
const code = imports.map((url) => `import ${JSON.stringify(url)}`).join('\n')
await import(`data:text/javascript,${encodeURIComponent(code)}`).catch(() => {})
flushCompileCache()

// The limit only ends tests that hang: on a slow, busy machine, seconds can become minutes.
run({ files, concurrency: availableParallelism(), timeout: 600_000 })
  .on('test:fail', () => {
    process.exitCode = 1
  })
  .compose(spec)
  .pipe(process.stdout)
